import { codeOf, Refusal } from '@veltrane/desktop-core';

// Signing a mailbox in on its provider's own page, in the person's own browser: the authorization-code flow for native
// apps (RFC 8252) with PKCE (RFC 7636). What comes back to this computer is a code that lives for minutes and is
// worthless without the verifier, which only this process holds. Nothing here is kept, stored or logged.

/** What a completed sign-in in the browser brought. */
export interface SignInGrant extends KeyRenewal {
  /** The account the person picked, in lower case. Empty when Microsoft did not say. */
  address: string;
  /** The Microsoft directory that signed the account in. */
  tenant?: string;
}

export interface KeyRenewal {
  accessToken: string;
  /** On a renewal the new one when the provider sent one, else the one that was used. */
  refreshToken: string;
  expiresAt: number;
}

export interface Said {
  code: string;
  message: string;
}

export class SignInError extends Refusal {
  override readonly name = 'SignInError';
  /** Only the code of the failure underneath: the failure itself could carry a token. */
  readonly causeCode?: string;

  constructor({ code, message }: Said, underlying?: unknown) {
    super(code, message);
    const causeCode = codeBeneath(underlying);
    if (causeCode !== null) this.causeCode = causeCode;
  }

  /** Everything else needs a person. */
  get retryable(): boolean {
    return /_(?:OFFLINE|TRY_LATER)$/.test(this.code);
  }
}

/** A failed request says only "fetch failed"; what failed stands beneath. */
const codeBeneath = (failure: unknown): string | null =>
  codeOf(failure) ?? (failure instanceof Error ? codeBeneath(failure.cause) : null);

export interface SignInAsk {
  clientId: string;
  /** Fills in the account on the provider's page. */
  loginHint?: string;
  /** Opens an address in the person's browser. */
  openPage: (address: string) => unknown;
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
  now?: () => number;
}

export interface RenewalAsk extends Pick<SignInAsk, 'clientId' | 'fetchImpl' | 'now'> {
  refreshToken: string;
}

/** What differs between the providers once a page or an endpoint has answered. */
export interface Provider {
  name: 'Google' | 'Microsoft';
  say: Record<
    'CANCELLED' | 'NO_BROWSER' | 'OFFLINE' | 'SIGN_IN_AGAIN' | 'TRY_LATER' | 'BAD_ANSWER' | 'REFUSED_MAIL',
    Said
  > & { ADMIN_BLOCKED?: Said };
  /** Errors of the token endpoint that only a person signing in again can mend. */
  signInAgainErrors: ReadonlySet<string>;
  passingErrors: ReadonlySet<string>;
}
