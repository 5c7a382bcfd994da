import './name.ts';
import { launch } from './launch.ts';

launch();
