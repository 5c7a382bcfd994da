import { Refusal } from '@veltrane/desktop-core';
import { isCertificateFailure } from './certificate-failure.ts';

/** What is kept of the failure underneath. Everything else of it may hold the sign-in record, password included. */
export interface ReducedCause {
  code: string | null;
  message: string;
}

/** The one failure of everything that talks to an IMAP server: a stable code and a sentence for a person. */
export class ImapError extends Refusal {
  override readonly name = 'ImapError';
  override readonly cause: ReducedCause | null;

  constructor({ code, message }: { code: string; message: string }, underlying?: unknown) {
    super(code, message);
    this.cause = underlying === undefined || underlying === null ? null : reduced(underlying);
  }
}

/** A server's no that arrived as an answer, not as a failure. */
export function refused(code: string, message: string): ImapError {
  return new ImapError({ code, message });
}

export interface SignInHints {
  host?: string;
  /** The typed password had the shape of an app password. */
  appShaped?: boolean;
  /** Signed in with a Google or Microsoft key. */
  viaToken?: boolean;
  /** A company mailbox on Microsoft 365. */
  msWork?: boolean;
}

export const GOOGLE_APP_PASSWORDS = 'https://myaccount.google.com/apppasswords';

/** RFC 5530: the server could not look at the password, or has no room for one more. */
const FOR_NOW = new Set(['UNAVAILABLE', 'INUSE', 'LIMIT']);

const NOT_FOUND = new Set(['ENOTFOUND', 'EAI_AGAIN']);
const TIMED_OUT = new Set(['ETIMEDOUT', 'ETIMEOUT', 'CONNECT_TIMEOUT', 'GREETING_TIMEOUT', 'UPGRADE_TIMEOUT']);

/** The library's word for a connection that went, and the system's for having none. */
const OFFLINE = new Set([...NOT_FOUND, ...TIMED_OUT, 'NoConnection', 'ENETUNREACH', 'EHOSTUNREACH', 'ECONNRESET']);

/** The network was not there, or went: nobody refused anything. */
export const isOffline = (failure: unknown): boolean =>
  failure instanceof ImapError && OFFLINE.has(failure.cause?.code ?? '');

/** Says what is wrong with a connection or a sign-in, and what to do about it. */
export function explain(failure: unknown, hints: SignInHints = {}): { code: string; message: string } {
  const { host = '', viaToken = false } = hints;
  const said = serverSaid(failure);
  // Servers send these answers as a refused sign-in, though the password has nothing to do with them.
  const beside = besideThePassword(said, hints) ?? forNow(failure);
  if (beside) return beside;
  if (fieldOf(failure, 'authenticationFailed') === true) {
    return viaToken ? refusedKey(host) : refusedPassword(said, host, hints.appShaped === true);
  }
  return failedConnection(failure, host);
}

function besideThePassword(said: string, { host = '', viaToken, msWork }: SignInHints) {
  if (/too many (?:\w+ ){0,5}connections|maximum number of connections/i.test(said)) {
    return {
      code: 'TOO_MANY_CONNECTIONS',
      message:
        'Your mail server is refusing new connections because too many apps are connected to this mailbox at once. Close one, or wait a few minutes and try again.',
    };
  }
  if (/IMAP access is disabled|not enabled for IMAP/i.test(said)) {
    return {
      code: 'IMAP_OFF',
      message:
        'IMAP is switched off for this mailbox, so mail apps cannot read it. If it is a work or school account, ask whoever looks after your IT to switch it on.',
    };
  }
  if ((isMicrosoft(host) || viaToken) && /authenticated but not connected/i.test(said)) {
    return {
      code: 'MS_NOT_CONNECTED',
      message: msWork
        ? "Microsoft let Mail sign in, but your company's Microsoft 365 would not open the mailbox — its IT may have switched IMAP off for you. Ask whoever looks after your IT to switch it on: Exchange admin center › Recipients › Mailboxes › your mailbox › Manage email apps settings › IMAP. If it is on already, this is Microsoft's end and Mail will keep trying."
        : 'Microsoft let Mail sign in but would not open the mailbox. Outlook.com keeps IMAP switched off until you turn it on: Settings › Mail › Forwarding and IMAP › "Let devices and apps use IMAP". If it is on already, this is Microsoft\'s end and Mail will keep trying.',
    };
  }
  if (isGoogle(host) && /web ?login required|log ?in via your web browser|WEBALERT/i.test(said)) {
    return {
      code: 'AUTH_GOOGLE_CONFIRM',
      message:
        'Google stopped this sign-in until you confirm it is you. Sign in to Gmail in your web browser on this computer, then try again here.',
    };
  }
  return null;
}

function forNow(failure: unknown) {
  if (!FOR_NOW.has(textOf(failure, 'serverResponseCode'))) return null;
  return {
    code: 'TRY_LATER',
    message:
      'Your mail server cannot open this mailbox just now. That has nothing to do with your password. Mail will try again.',
  };
}

function refusedKey(host: string) {
  return isGoogle(host)
    ? {
        code: 'AUTH_GOOGLE_REFUSED',
        message:
          "Google did not accept Mail's sign-in for this mailbox. Sign in with Google again — your messages stay where they are.",
      }
    : {
        code: 'AUTH_MICROSOFT_REFUSED',
        message:
          "Microsoft did not accept Mail's sign-in for this mailbox. Sign in to Microsoft again — your messages stay where they are.",
      };
}

function refusedPassword(said: string, host: string, appShaped: boolean) {
  if (isGoogle(host)) {
    const wrongKind = /application-specific password required|InvalidSecondFactor/i.test(said);
    if (appShaped && !wrongKind) {
      return {
        code: 'AUTH_APP_PASSWORD_REFUSED',
        message: `Google did not accept that app password. It may have a typo, or Google may have cancelled it — it cancels every app password when your Google password changes. Make a new one at ${GOOGLE_APP_PASSWORDS} and paste it in.`,
      };
    }
    return {
      code: 'AUTH_NEEDS_APP_PASSWORD',
      message:
        'Google did not accept that password. Gmail needs an "app password" rather than the one you use to sign in to Google — your normal password will never work here, however carefully it is typed.',
    };
  }
  if (isMicrosoft(host)) {
    return {
      code: 'AUTH_MICROSOFT_BLOCKED',
      message:
        'Microsoft no longer allows apps to sign in to Outlook or Microsoft 365 with a password. This is a change Microsoft made, not something you can fix by trying a different one.',
    };
  }
  return {
    code: 'AUTH_FAILED',
    message:
      'That email address and password were not accepted. Some providers need a separate "app password" for mail apps — it is worth checking your provider\'s help page before trying again.',
  };
}

function failedConnection(failure: unknown, host: string) {
  const code = textOf(failure, 'code');
  if (NOT_FOUND.has(code)) {
    return {
      code: 'HOST_NOT_FOUND',
      message: `We could not find a mail server at "${host}". That usually means a typo in the server address, or that you are offline.`,
    };
  }
  if (code === 'ECONNREFUSED') {
    return {
      code: 'CONNECTION_REFUSED',
      message: `${host} refused the connection. The server address is probably right but the port may be wrong.`,
    };
  }
  if (code === 'GREETING_TIMEOUT' && /use TLS/.test(textOf(failure, 'message'))) {
    return {
      code: 'TIMED_OUT',
      message: `${host} accepted the connection and then said nothing. This port probably wants TLS instead of STARTTLS.`,
    };
  }
  if (TIMED_OUT.has(code)) {
    return {
      code: 'TIMED_OUT',
      message: `${host} did not answer in time. This is usually a slow or blocked network rather than anything wrong with your account.`,
    };
  }
  if (isCertificateFailure(failure)) {
    return {
      code: 'INSECURE_CERTIFICATE',
      message: `The security certificate for ${host} could not be verified, so we stopped before sending your password. Do not continue unless you know exactly why this is happening.`,
    };
  }
  return { code: 'CONNECT_FAILED', message: inWords(failure, code, host).trimEnd() };
}

function inWords(failure: unknown, code: string, host: string): string {
  const stopped = 'so we stopped before sending your password';
  // One with a code broke off on the way to encryption.
  if (fieldOf(failure, 'tlsFailed') === true && code === '') {
    return `${host} offers no encryption on this port, ${stopped}. Try port 993 with TLS.`;
  }
  if (code === 'ERR_SSL_WRONG_VERSION_NUMBER') {
    return `${host} does not speak TLS on this port, ${stopped}. Try port 993 with TLS, or port 143 with STARTTLS.`;
  }
  if (code.startsWith('ERR_SSL') || code === 'EPROTO') {
    return `We could not agree with ${host} on safe encryption, ${stopped}. The server's encryption may be out of date: ask whoever looks after it.`;
  }
  if (code === 'ECONNRESET' || code.startsWith('ClosedAfterConnect')) {
    const said = textOf(failure, 'reason');
    return `${host} closed the connection before anybody could sign in. ${said ? `It said: ${said}` : 'Try again in a few minutes.'}`;
  }
  if (code === 'EHOSTUNREACH' || code === 'ENETUNREACH') {
    return `${host} is out of reach from here. You may be offline, or a firewall is in the way.`;
  }
  return `We could not connect to ${host}. ${textOf(failure, 'message')}`;
}

/** The server's own words on a refusal; empty for a failure of the network. */
export function serverSaid(failure: unknown): string {
  return ['serverResponseCode', 'responseText', 'response', 'reason']
    .map((field) => textOf(failure, field))
    .filter((words) => words !== '')
    .join(' ');
}

/** Google and Yahoo print an app password as four groups of four letters. */
export function looksLikeAppPassword(password: string | null | undefined): boolean {
  return /^[a-z]{16}$/i.test((password ?? '').replace(/\s/g, ''));
}

/** A rounded UIDVALIDITY would compare equal when it should not, and mix up a renumbered folder. */
export function toSafeInt(value: unknown, field: 'UIDVALIDITY' | 'UIDNEXT' | 'EXISTS'): number {
  const number = value === null || value === '' ? Number.NaN : Number(value);
  if (Number.isSafeInteger(number) && number >= 0) return number;
  throw refused('BAD_SERVER_VALUE', `The mail server reported an impossible ${field} (${value}).`);
}

export const isGoogle = (host: string): boolean => /google|gmail/i.test(host);
export const isMicrosoft = (host: string): boolean => /outlook|office365|microsoft/i.test(host);

export function reduced(underlying: unknown): ReducedCause {
  return { code: textOf(underlying, 'code') || null, message: textOf(underlying, 'message') };
}

function fieldOf(failure: unknown, name: string): unknown {
  return typeof failure === 'object' && failure !== null ? Reflect.get(failure, name) : undefined;
}

export function textOf(failure: unknown, name: string): string {
  const value = fieldOf(failure, name);
  return typeof value === 'string' ? value : '';
}
