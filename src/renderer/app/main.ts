import '../addresses.ts';
import './published.ts';
import './sync-status.ts';
import { start } from './start.ts';
import { paintStaticIcons } from './static-icons.ts';

paintStaticIcons();
void start();
