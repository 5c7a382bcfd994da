import { app } from '../shell/index.ts';

const given = (name: string): boolean => process.argv.includes(name);

/** One picture of the program for the website. An installed copy takes no such pictures. */
export const SITE_SHOTS = given('--site-shots') && !app.isPackaged;

/** A check of the real window is going on: nothing may come in front of the person's work. */
export const BEHIND = given('--ui-smoke') || SITE_SHOTS;

/** Any check run at all. */
export const CHECKING = BEHIND || given('--smoke');
