import { EventEmitter } from 'node:events';
import type * as Electron from 'electron';
import { addScheme, fromEngine, toEngine } from './addresses.ts';
import type { Channel } from './connection.ts';
import type { PausedRequest } from './devtools.ts';

type Handler = (request: Request) => Response | Promise<Response>;
type HeaderListener = (
  details: { url: string; method: string; statusCode: number; responseHeaders: Record<string, string[]> },
  callback: (answer: Electron.HeadersReceivedResponse) => void,
) => void;

/** Child views are frames of their owner's page, and this is where the files in them come from. */
export const VIEW_SCHEME = 'shownfile';
const VIEW_ORIGIN = `https://file.${VIEW_SCHEME}.invalid`;

const handlers = new Map<string, Handler>();
const sessions = new Map<string, PageSession>();

/** What pages share: the hooks on their answers. Every permission and every download is refused by the engine itself. */
export class PageSession extends EventEmitter {
  headerListener: HeaderListener | undefined;

  readonly webRequest = {
    onHeadersReceived: (listener: HeaderListener | null): void => {
      this.headerListener = listener ?? undefined;
    },
  };

  setPermissionRequestHandler(_handler: unknown): void {}
  setPermissionCheckHandler(_handler: unknown): void {}
  /** The engine checks no spelling here, so there is no dictionary to add to. */
  addWordToSpellCheckerDictionary(_word: string): boolean {
    return false;
  }
}

export const session = {
  defaultSession: new PageSession(),
  fromPartition(name: string): PageSession {
    const known = sessions.get(name) ?? new PageSession();
    sessions.set(name, known);
    return known;
  },
};

export const protocol = {
  registerSchemesAsPrivileged(schemes: { scheme: string }[]): void {
    for (const { scheme } of schemes) addScheme(scheme);
  },
  handle(scheme: string, handler: Handler): void {
    handlers.set(`${scheme}:`, handler);
  },
};

interface PageRules {
  session: PageSession;
  /** The one document the page may load now. */
  document: string | undefined;
  /** The window has child views, which its page must be allowed to frame. */
  showsViews: boolean;
}

/** Every request of a page comes through here: it is answered by the program or refused. */
export async function answerRequest(channel: Channel, paused: PausedRequest, rules: PageRules): Promise<void> {
  const { requestId, request, resourceType } = paused;
  const url = documentAddress(request.url);
  const isDocument = resourceType === 'Document' && url === rules.document;
  const isView = rules.showsViews && url.startsWith(`${VIEW_ORIGIN}/`);
  if (resourceType === 'Document' && !isDocument && !isView) {
    // Any other reason would put an error page in the place of ours.
    return channel.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }
  const address = fromEngine(url);
  if (address.endsWith('/favicon.ico') && resourceType === 'Other') {
    // The engine asks for it unbidden; a "not found" would stand among the page's errors.
    return channel.tell('Fetch.fulfillRequest', { requestId, responseCode: 204 });
  }
  const handler = handlers.get(new URL(address).protocol);
  if (handler) {
    const answer = await ask(handler, new Request(address, { method: request.method, headers: request.headers }));
    const allowViews = (text: string) => (isDocument && rules.showsViews ? withViewsAllowed(text) : text);
    const headers = await changedHeaders(rules.session, { url: address, method: request.method }, answer);
    return channel.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: answer.status,
      responseHeaders: headers.map(({ name, value }) => ({ name, value: allowViews(value) })),
      body: (isDocument
        ? Buffer.from(allowViews(await answer.text()))
        : Buffer.from(await answer.arrayBuffer())
      ).toString('base64'),
    });
  }
  if ((isDocument && url.startsWith('file:')) || url.startsWith('chrome-extension:'))
    return channel.tell('Fetch.continueRequest', { requestId });
  channel.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
}

/** The policy stands in the header and again in the page itself; both must let the frames in. */
const withViewsAllowed = (text: string): string =>
  text.replace("default-src 'none'", `default-src 'none'; frame-src ${VIEW_ORIGIN}`);

/** As the engine writes a document's address when it asks for it. */
export function documentAddress(url: string): string {
  const address = toEngine(url);
  if (!URL.canParse(address)) return address;
  const parsed = new URL(address);
  parsed.hash = '';
  return parsed.href;
}

async function ask(handler: Handler, request: Request): Promise<Response> {
  try {
    return await handler(request);
  } catch (error) {
    console.error('[shell] A page address could not be answered:', request.url, error);
    return new Response('', { status: 500 });
  }
}

interface Header {
  name: string;
  value: string;
}

function changedHeaders(
  pages: PageSession,
  asked: { url: string; method: string },
  answer: Response,
): Promise<Header[]> {
  const given = [...answer.headers].map(([name, value]) => ({ name, value }));
  const listener = pages.headerListener;
  if (!listener) return Promise.resolve(given);
  const responseHeaders = Object.fromEntries(given.map(({ name, value }) => [name, [value]]));
  return new Promise((resolve) => {
    listener({ ...asked, responseHeaders, statusCode: answer.status }, (changed) => {
      if (!changed.responseHeaders) return resolve(given);
      const headers = Object.entries(changed.responseHeaders);
      resolve(headers.flatMap(([name, values]) => [values].flat().map((value) => ({ name, value }))));
    });
  });
}
