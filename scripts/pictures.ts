import { join } from 'node:path';
import { LivePage } from '../test/support/page.ts';

const FOLDER = join(import.meta.dirname, '../pictures');
await using live = await LivePage.withMail();
await live.picture(join(FOLDER, 'x.png'));
