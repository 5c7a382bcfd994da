import { EventEmitter } from 'node:events';
import type { EnginePage } from './page.ts';

/** Work that must be done before the program is told that the desktop is ready: each module adds its own on loading. */
export const beforeReady: (() => Promise<void> | void)[] = [];

/** Told of every new page, before it loads anything. Commands given to it here take effect before its first script. */
export const onNewPage: ((page: EnginePage) => void)[] = [];

/** What happens to windows and pages and the program hears of through `app`. */
export const happened = new EventEmitter<{
  'contents-created': [contents: EventEmitter];
  'window-closed': [];
}>();
