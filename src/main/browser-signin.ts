/** What a completed sign-in in the browser brought. */
export interface SignInGrant {
  refreshToken: string;
  accessToken: string;
  expiresAt: number;
  /** The account the person picked, in lower case. Empty when Microsoft did not say. */
  address: string;
  /** The Microsoft directory that signed the account in. */
  tenant?: string;
}

export interface KeyRenewal {
  accessToken: string;
  /** The new one when the provider sent one, else the one that was used. */
  refreshToken: string;
  expiresAt: number;
}
