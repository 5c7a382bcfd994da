import { app } from '../shell/index.ts';

export const PRODUCT = 'Veltrane Mail Client';

// The folder of the person's data follows this name, so it is given before any module could ask for that folder.
app.setName?.(PRODUCT);
