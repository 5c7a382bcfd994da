import { randomBytes } from 'node:crypto';
import { type AttachmentState, Refusal, secureStorageBackend } from '@veltrane/desktop-core';
import { safeStorage, shell } from '../../shell/index.ts';
import { ACCOUNT_SERVICE } from '../config.ts';
import { frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import { showWindow } from '../windows/main-window.ts';
import { send } from '../windows/push.ts';

// Connecting the install to an AI account: the person approves in the browser, and the page there hands a token back
// by a link of our own scheme.

const log = tagged('attach');

export const ATTACH_SCHEME = 'vtr';
export const ATTACH_WINDOW_MS = 10 * 60 * 1000;

/** An account of one product is refused by the other's page, and only the person knows which one it is. */
export const ATTACH_URLS: ReadonlyMap<string, string> = new Map([
  ['tandrel', `${ACCOUNT_SERVICE}/auth/connect-app/`],
  ['brask', `${ACCOUNT_SERVICE}/brask/connect-app/`],
]);

export type PendingAttach = NonNullable<typeof frame.pendingAttach>;

/** From now on one handback is awaited; an earlier Connect no longer is. */
export function openAttach(product: string): PendingAttach {
  frame.pendingAttach = { product, nonce: randomBytes(32).toString('base64url'), at: Date.now() };
  return frame.pendingAttach;
}

/** Opens the page where the person signs in and approves. Only the two products have one. */
export async function connectInBrowser(product: string): Promise<{ opened: true; product: string }> {
  const address = ATTACH_URLS.get(product);
  if (!address) throw new Error('Choose whether this is a Tandrel account or a Brask workspace.');
  const url = new URL(address);
  url.searchParams.set('state', openAttach(product).nonce);
  await shell.openExternal(url.href);
  return { opened: true, product };
}

export const attachUrlFromArgv = (argv: readonly string[]): string | null =>
  argv.find((argument) => argument.startsWith(`${ATTACH_SCHEME}://`)) ?? null;

/** Uses the pending Connect up, whatever the answer: a link that is opened twice is refused the second time. */
export function attachHandbackOk(handback: URL): { ok: true } | { ok: false; why: string } {
  const pending = frame.pendingAttach;
  frame.pendingAttach = null;
  if (!pending) return { ok: false, why: 'no Connect was started from this app' };
  if (Date.now() - pending.at > ATTACH_WINDOW_MS) return { ok: false, why: 'that Connect was started too long ago' };
  const state = handback.searchParams.get('state');
  if (state && state !== pending.nonce) return { ok: false, why: 'it does not match the Connect this app started' };
  return { ok: true };
}

/** Any web page can open such a link, so one that nobody asked for leaves no trace but a line in the log. */
export function applyAttachUrl(link: string | null): AttachmentState | null {
  const url = link === null ? null : URL.parse(link);
  const { store } = frame;
  if (!store || url?.protocol !== `${ATTACH_SCHEME}:`) return null;
  const [token, kind, serverUrl] = ['token', 'kind', 'server'].map((name) => url.searchParams.get(name));
  if (!token || !kind || !serverUrl) return null;

  const answer = attachHandbackOk(url);
  if (!answer.ok) {
    log('ignored a handback:', answer.why);
    return null;
  }
  try {
    const state = store.transaction(() => {
      const attached = store.attachment.attach({ kind, serverUrl });
      store.secrets(secureStorageBackend(safeStorage)).put('attach', 'token', token, 'sign-in');
      return attached;
    });
    log('connected', state.kind);
    send('vtr:attached', { kind: state.kind });
    return state;
  } catch (failure) {
    log('refused:', messageOf(failure));
    // What was connected before goes too: the person meant to replace it.
    if (failure instanceof Refusal && failure.code === 'SECRET_STORE_UNAVAILABLE') store.attachment.detach();
    send('vtr:attach-failed', { reason: messageOf(failure) });
    return null;
  } finally {
    showWindow();
  }
}
