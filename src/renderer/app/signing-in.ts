export type SignInProvider = 'google' | 'microsoft';

/** The provider whose own page the person is signing in on, in their browser. One at a time, whichever button began it. */
export let signingInWith: SignInProvider | null = null;

export const providerName = (provider: SignInProvider): string => (provider === 'google' ? 'Google' : 'Microsoft');

export const finishSigningIn = (provider: SignInProvider): string =>
  `Finish signing in on ${providerName(provider)}'s page, in your browser.`;

export function setSigningInWith(provider: SignInProvider | null): void {
  signingInWith = provider;
}
