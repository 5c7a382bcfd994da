import { readFileSync } from 'node:fs';
import { join } from 'node:path';

// Fixed when a release is built and never fetched, so that no server can change them.

/**
 * Every update must verify against this key (Ed25519, PEM); with an empty one the program looks for no updates. Whoever
 * makes releases puts the public half of their own here. Nobody has the private half of this one, so nothing passes it.
 */
export const UPDATE_PUBLIC_KEY = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEA4TGp6sW2zvq7D66KGwtQpIIUGDoT6pn/Jy2wnRpLzNs=
-----END PUBLIC KEY-----`;

/** Written in by a build that names another website than the one below. */
declare const MAKERS_WEBSITE: string | undefined;

/** The maker's website. A release names the real one; this one exists nowhere, so nothing leaves by mistake. */
export const UPDATE_HOST = typeof MAKERS_WEBSITE === 'string' ? MAKERS_WEBSITE : 'https://www.veltrane.example';
export const APP_SLUG = 'email';
export const UPDATE_INTERVAL_MS = 6 * 60 * 60 * 1000;
/** Long enough not to compete with drawing the window. */
export const UPDATE_FIRST_CHECK_DELAY_MS = 30_000;

/** The closing slash matters: without it the server redirects, and a redirect counts as a failure. */
export const HELLO_URL = `${UPDATE_HOST}/app-ping/`;
export const HELLO_DELAY_MS = 10_000;

/** The maker's AI account service. The store refuses to connect to any other. */
export const ACCOUNT_SERVICE = 'https://accounts.veltrane.example';

/** A desktop program cannot keep a secret, so there is none beside this id. Empty: sign-in is not offered. */
export const MICROSOFT_CLIENT_ID = '7a9d2c61-58fe-4b0c-9e17-a4f2d30c85b9';
export const MICROSOFT_LOGIN = 'https://login.microsoftonline.com';
/** Personal accounts only: a company's cannot get through it. */
export const MICROSOFT_AUTHORITY = `${MICROSOFT_LOGIN}/consumers`;
/** Any company's directory, never a personal account. */
export const MICROSOFT_WORK_AUTHORITY = `${MICROSOFT_LOGIN}/organizations`;

export const GOOGLE_CLIENT_ID = '5827340715526-q8tz2hwkx1pe5rn7yv3sj2ab6mcu4lot.apps.googleusercontent.com';

export const manifestUrl = (platform: string): string => `${UPDATE_HOST}/updates/${APP_SLUG}/${platform}.json`;

/**
 * The secret that Google's token endpoint asks for even from a desktop program. It comes from a file that is added when
 * a release is made; without one that fits this build's client id, the answer is empty and Google sign-in is off.
 */
export function googleClientSecret(file = join(import.meta.dirname, 'google-client.json')): string {
  try {
    const parsed = JSON.parse(readFileSync(file, 'utf8'));
    const client = parsed?.installed ?? parsed;
    if (client?.client_id !== GOOGLE_CLIENT_ID) return '';
    return typeof client.client_secret === 'string' ? client.client_secret : '';
  } catch {
    return '';
  }
}
