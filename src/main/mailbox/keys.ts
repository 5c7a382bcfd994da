import type { KeyRenewal, SignInGrant } from '../browser-signin.ts';

export interface GoogleSignIn {
  signIn(ask: { loginHint: string }): Promise<SignInGrant>;
  renew(ask: { refreshToken: string }): Promise<KeyRenewal>;
  /** Hands a refresh token back. Never fails. */
  revoke(ask: { token: string }): Promise<boolean>;
}

export interface MicrosoftSignIn {
  /** `work`: a company's account instead of a personal one. */
  signIn(ask: { loginHint: string; work?: boolean }): Promise<SignInGrant>;
  /** `tenant`: the company's own directory. */
  renew(ask: { refreshToken: string; tenant?: string }): Promise<KeyRenewal>;
}

export class AccessKeys {
  readonly now: () => number;
  constructor(now: () => number) {
    this.now = now;
  }
}
