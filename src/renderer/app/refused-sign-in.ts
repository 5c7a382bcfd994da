/** The server refused the password or the sign-in: a new one is the fix. */
const PASSWORD_REFUSED: readonly string[] = Object.freeze([
  'AUTH_FAILED',
  'AUTH_NEEDS_APP_PASSWORD',
  'AUTH_APP_PASSWORD_REFUSED',
  'AUTH_MICROSOFT_REFUSED',
  'MS_SIGN_IN_AGAIN',
  'AUTH_GOOGLE_REFUSED',
  'G_SIGN_IN_AGAIN',
]);

export const passwordRefused = (code: string): boolean => PASSWORD_REFUSED.includes(code);

/** Mailboxes whose sign-in was refused since the page was opened, and what the server said. */
export const rejectedPassword = new Set<number>();
export const refusedSaid = new Map<number, string>();
