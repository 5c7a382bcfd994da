import { Refusal } from '@veltrane/desktop-core';
import { isCertificateFailure } from '../sync/certificate-failure.ts';
import { GOOGLE_APP_PASSWORDS, isGoogle, isMicrosoft, type ReducedCause, reduced, textOf } from '../sync/refusals.ts';

/** What trying again cannot help: somebody has to sign in, to correct an address, to make the message smaller. */
const FOR_GOOD = new Set([
  'AUTH_FAILED',
  'AUTH_NEEDS_APP_PASSWORD',
  'AUTH_MICROSOFT_BLOCKED',
  'AUTH_APP_PASSWORD_REFUSED',
  'AUTH_GOOGLE_CONFIRM',
  'AUTH_MICROSOFT_REFUSED',
  'MS_SIGN_IN_AGAIN',
  'MS_NOT_READY',
  'MS_REFUSED_MAIL',
  'AUTH_GOOGLE_REFUSED',
  'G_SIGN_IN_AGAIN',
  'G_NOT_READY',
  'G_REFUSED_MAIL',
  'G_ADMIN_BLOCKED',
  'SMTP_AUTH_OFF',
  'SENDER_REJECTED',
  'RECIPIENT_REJECTED',
  'MESSAGE_REJECTED',
  'TOO_LARGE',
]);

export interface Explained {
  code: string;
  message: string;
  /** In place of words that speak of a message: somebody may only want to know whether the server works. */
  withoutMessage?: string;
}

/** The one failure of sending: a stable code and a sentence for a person. */
export class SmtpError extends Refusal {
  override readonly name = 'SmtpError';
  override readonly cause: ReducedCause | null;
  /** The whole message went out and no answer came: it may have arrived, so it must not simply be sent again. */
  readonly unanswered: boolean;
  /** The server itself said no, and may want its pause. */
  readonly byServer: boolean;

  constructor(
    { code, message, unanswered = false, byServer = false }: Explained & { unanswered?: boolean; byServer?: boolean },
    underlying?: unknown,
  ) {
    super(code, message);
    this.byServer = byServer;
    this.cause = underlying === undefined || underlying === null ? null : reduced(underlying);
    this.unanswered = unanswered;
  }

  get retryable(): boolean {
    return !FOR_GOOD.has(this.code);
  }
}

export interface SendHints {
  host?: string;
  /** The password has the shape of an app password. */
  appShaped?: boolean;
  /** Signed in with a Google or Microsoft key. */
  viaToken?: boolean;
}

const NOT_SENT: Explained = {
  code: 'SEND_FAILED',
  message: 'Your message could not be sent. It is still in the outbox and has not been lost.',
  withoutMessage: 'Your outgoing mail server could not be used. Check its name and its port, or try again later.',
};

/** Words of a provider that has let a mailbox send as much as it may for now. Those of a full mailbox are others. */
const SENDING_LIMIT =
  /\b[45]\.4\.5\b|\b(?:sending|outgoing|hourly|daily|rate)\b.{0,40}(?:limit|quota|exceeded)|(?:limit|quota|exceeded).{0,60}(?:\bsending|\bper (?:minute|hour|day)|hourly|daily)/i;

/** Says why a message did not go, and what to do about it. */
export function explain(
  failure: unknown,
  { host = '', appShaped = false, viaToken = false }: SendHints = {},
): Explained {
  const kind = textOf(failure, 'code');
  const reply = textOf(failure, 'response');
  const words = `${reply} ${textOf(failure, 'message')}`;

  const beside = besideThePassword(words, host, viaToken);
  if (beside) return beside;
  const atSender = kind === 'EENVELOPE' && textOf(failure, 'command') === 'MAIL FROM';
  const refused = kind === 'EAUTH' || kind === 'EENVELOPE' || kind === 'EMESSAGE';
  if (refused && kind !== 'EAUTH' && SENDING_LIMIT.test(reply)) {
    return {
      code: 'SENDING_LIMIT',
      message:
        'Your mail provider says that this mailbox has sent as much as it may for now. Your message is still in the outbox, and Mail will try again.',
    };
  }
  // RFC 5321 section 4.2.1: a reply that begins with 4 is a no for now.
  if (refused && reply.startsWith('4')) return NOT_SENT;
  // The reply keeps its three digits: a message refused with "550 5.7.1" is no refused sign-in.
  if (kind === 'EAUTH' || /^5\.7\.\d/.test(reply)) {
    return viaToken ? refusedKey(host) : refusedPassword(words, host, appShaped);
  }
  if (isTooLarge(failure, kind, reply, atSender)) {
    return { code: 'TOO_LARGE', message: 'That message is too large for your mail provider.' };
  }
  if (atSender) {
    return {
      code: 'SENDER_REJECTED',
      message:
        "Your mail provider does not let this mailbox send. It may have been suspended: sign in on the provider's website to see why. This message has not been sent to anybody.",
    };
  }
  if (kind === 'EENVELOPE' || /^5\.1\.\d/.test(reply)) {
    return {
      code: 'RECIPIENT_REJECTED',
      message:
        'Your mail server would not accept one of the addresses. Check it for a typo — this message has not been sent to anybody.',
    };
  }
  if (kind === 'EMESSAGE') {
    return { code: 'MESSAGE_REJECTED', message: 'Your mail provider would not accept this message.' };
  }
  return failedConnection(failure, host);
}

const SMTP_AUTH_OFF =
  'Your company has switched off sending from mail apps for this mailbox (Microsoft calls it SMTP AUTH), so Mail can receive your mail but not send it. Ask whoever looks after your IT to switch on "Authenticated SMTP" for you: Microsoft 365 admin center › Users › Active users › your name › Mail › Manage email apps.';

function besideThePassword(words: string, host: string, viaToken: boolean): Explained | null {
  if (isGoogle(host) && /5\.7\.14\b|log ?in via your web browser|web ?login required/i.test(words)) {
    return {
      code: 'AUTH_GOOGLE_CONFIRM',
      message:
        'Google stopped this sign-in until you confirm it is you. Sign in to Gmail in your web browser on this computer, then send it again.',
      withoutMessage:
        'Google stopped this sign-in until you confirm it is you. Sign in to Gmail in your web browser on this computer, then try again.',
    };
  }
  if (isGoogle(host) && /too many login attempts/i.test(words)) {
    return {
      code: 'TRY_LATER',
      message:
        'Google has paused sign-ins from this computer for a few minutes after several refused tries. Your message is still in the outbox, and Mail will try again.',
      withoutMessage:
        'Google has paused sign-ins from this computer for a few minutes after several refused tries. Try again later.',
    };
  }
  if (viaToken && /5\.7\.139\b|SmtpClientAuthentication is disabled/i.test(words)) {
    return {
      code: 'SMTP_AUTH_OFF',
      message: `${SMTP_AUTH_OFF} Your message is still in the outbox, not sent.`,
      withoutMessage: SMTP_AUTH_OFF,
    };
  }
  return null;
}

function refusedKey(host: string): Explained {
  return isGoogle(host)
    ? {
        code: 'AUTH_GOOGLE_REFUSED',
        message:
          "Google did not accept Mail's sign-in for sending. Sign in with Google again — your message is still in the outbox.",
        withoutMessage: "Google did not accept Mail's sign-in for sending. Sign in with Google again.",
      }
    : {
        code: 'AUTH_MICROSOFT_REFUSED',
        message:
          "Microsoft did not accept Mail's sign-in for sending. Sign in to Microsoft again — your message is still in the outbox.",
        withoutMessage: "Microsoft did not accept Mail's sign-in for sending. Sign in to Microsoft again.",
      };
}

function refusedPassword(words: string, host: string, appShaped: boolean): Explained {
  if (isGoogle(host) && appShaped && !/5\.7\.9\b|application-specific password required/i.test(words)) {
    return {
      code: 'AUTH_APP_PASSWORD_REFUSED',
      message: `Google did not accept the app password for sending. Google may have cancelled it — it cancels every app password when your Google password changes. Make a new one at ${GOOGLE_APP_PASSWORDS}.`,
    };
  }
  if (isGoogle(host)) {
    return {
      code: 'AUTH_NEEDS_APP_PASSWORD',
      message:
        'Google did not accept that password for sending. Gmail needs an "app password" rather than the one you use to sign in — your normal password will never work here.',
    };
  }
  if (isMicrosoft(host)) {
    return {
      code: 'AUTH_MICROSOFT_BLOCKED',
      message:
        'Microsoft no longer allows apps to send through Outlook with a password. That is a change Microsoft made, not something a different password will fix.',
    };
  }
  return {
    code: 'AUTH_FAILED',
    message:
      'Your mail provider did not accept your password for sending. If it works for receiving, your provider may need a separate password for sending.',
  };
}

/** A message may be refused for its size as soon as it is announced. There, 552 for an address means a full mailbox. */
function isTooLarge(failure: unknown, kind: string, reply: string, announced: boolean): boolean {
  if (kind !== 'EMESSAGE' && !announced) return false;
  // The library itself compares the size with the server's limit, and then there is no reply.
  if (reply === '') return kind === 'EMESSAGE' && /larger than allowed/.test(textOf(failure, 'message'));
  // Google answers 552 5.7.0 to an attachment of a kind it never takes.
  return /\b5\.3\.4\b/.test(reply) || /^552(?![ -]5\.7\.)/.test(reply);
}

function failedConnection(failure: unknown, host: string): Explained {
  // Before the network's own classes: a refused certificate arrives as a plain socket error.
  if (isCertificateFailure(failure) || /self.signed|unable to verify|certificate/i.test(textOf(failure, 'message'))) {
    return {
      code: 'INSECURE_CERTIFICATE',
      message: `The security certificate for "${host}" could not be verified, so we stopped before sending anything — including your password.`,
    };
  }
  const codes = [textOf(failure, 'code'), textOf(failure, 'originalCode')];
  const isOneOf = (...known: string[]): boolean => codes.some((code) => known.includes(code));
  if (isOneOf('EDNS', 'ENOTFOUND', 'EAI_AGAIN')) {
    return {
      code: 'HOST_NOT_FOUND',
      message: `We could not find the outgoing mail server "${host}". It may be misspelt, or your provider may use a different one.`,
    };
  }
  if (isOneOf('ECONNREFUSED')) {
    return {
      code: 'CONNECTION_REFUSED',
      message: `"${host}" refused the connection. That usually means the wrong port.`,
    };
  }
  if (isOneOf('ETIMEDOUT', 'ESOCKET', 'ECONNECTION')) {
    return {
      code: 'TIMED_OUT',
      message:
        'Your mail server did not respond. This is usually a connection problem, and your message is still safely in the outbox.',
      withoutMessage: 'Your mail server did not respond. This is usually a connection problem.',
    };
  }
  return NOT_SENT;
}
