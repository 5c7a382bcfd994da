import type { OpenedMessage } from '../../../bridge/operations/reading.ts';
import { avatar, make, textButton } from '../../kit/elements.ts';
import { goneNote } from '../../kit/gone-note.ts';
import { sayShort } from '../../kit/notices.ts';
import { displayName, fmtDate, justTheAddress } from '../../kit/words.ts';
import { accounts, drawnForPaper } from '../state.ts';
import { arrivesLater } from './arrivals.ts';
import { attachmentList } from './attachments.ts';
import { paintInvite } from './invitation.ts';
import { linkList } from './link-list.ts';
import { imageBar } from './pictures.ts';
import { fillPlainBody } from './plain-body.ts';
import type { ReadMessage } from './read-message.ts';
import { buildRich, showsSomething } from './rich-body.ts';
import { openLeave } from './unsubscribe.ts';

const RECIPIENTS_SHOWN = 3;

const WHY_NO_BODY: Record<Exclude<OpenedMessage['integrity'], 'ok'>, string> = {
  corrupt:
    'This message could not be verified against its own checksum, so it may be incomplete. Fetching your mail again will replace it.',
  missing:
    'The stored copy of this message is no longer on this computer. Fetching your mail again will bring it back.',
  notFetched:
    'This message has not been downloaded yet — only its heading arrived. Fetching your mail again will bring the rest.',
  unreadable:
    'This message cannot be taken apart, only saved as a file. It is whole on this computer: “Save as file” under More keeps a copy for a program that may open it.',
};

/** One message of the conversation. What has to be fetched for it follows by itself. */
export function messageBlock(opened: OpenedMessage, message: ReadMessage, inThread: boolean): HTMLElement {
  const block = make('article', 'read-msg', heading(opened, message));
  block.ariaLabel = `${opened.outbound ? 'You' : displayName(opened.from)}, ${fmtDate(opened.date)}`;
  block.classList.toggle('in-thread', inThread);
  block.classList.toggle('mine', opened.outbound);
  if (opened.integrity !== 'ok') {
    const notice = make('p', 'err-box');
    sayShort(notice, WHY_NO_BODY[opened.integrity]);
    block.append(notice);
  }
  const body = bodyOf(opened, message);
  block.append(body, ...withheldNote(opened));
  if (opened.links.length > 0) block.append(linkList(opened.links));
  const shownInBody = opened.rich?.inline ?? [];
  const files = opened.attachments.filter(({ inline, cid }) => !(inline && cid && shownInBody.includes(cid)));
  block.append(attachmentList(files, message) ?? '', ...securedNote(opened));
  arrivesLater(paintInvite(body, message, opened.outbound));
  return block;
}

function heading(opened: OpenedMessage, message: ReadMessage): HTMLElement {
  const { outbound, from, date, unsubscribe } = opened;
  const name = make('strong', 'read-name', outbound ? 'You' : displayName(from));
  name.title = justTheAddress(from);
  const who = make('div', 'read-who', name, ' ', make('time', 'read-time', fmtDate(date)));
  who.append(...recipientLine('To', opened.to, message), ...recipientLine('Copy to', opened.cc, message));
  if (opened.gone) who.append(make('p', 'fine', goneNote()));
  const top = make('header', 'read-meta', avatar(from, { outbound }), who);
  if (!outbound && (unsubscribe?.oneClick || unsubscribe?.mail || unsubscribe?.https)) {
    const leave = textButton('Unsubscribe', 'btn btn-sm btn-quiet read-leave');
    leave.dataset.action = 'unsubscribe';
    leave.addEventListener('click', () => openLeave(message, unsubscribe));
    top.append(leave);
  }
  return top;
}

function recipientLine(label: string, addresses: string[], { accountId }: ReadMessage): HTMLElement[] {
  const own = accounts.find(({ id }) => id === accountId)?.email.toLowerCase();
  const isOwn = (address: string): boolean => justTheAddress(address).toLowerCase() === own;
  const names = addresses.filter(Boolean).map((address) => (isOwn(address) ? 'you' : displayName(address)));
  if (names.length === 0) return [];
  const most = drawnForPaper ? names.length : RECIPIENTS_SHOWN;
  const shown = make('span', '', names.slice(0, most).join(', '));
  shown.title = addresses.filter(Boolean).map(justTheAddress).join(', ');
  const line = make('p', 'read-to fine', make('span', 'read-to-label', `${label} `), shown);
  const rest = names.length - most;
  if (rest > 0) {
    const more = textButton(`and ${rest} more`, 'link-btn');
    more.addEventListener('click', () => {
      shown.textContent = names.join(', ');
      more.remove();
    });
    line.append(' ', more);
  }
  return [line];
}

function bodyOf(opened: OpenedMessage, message: ReadMessage): HTMLElement {
  const body = make('div', 'read-body');
  fillBody(body, opened, message);
  // Each in its own direction, whichever way the page around it is written. Set before, every piece that is added would
  // make the engine look through the letters anew.
  body.dir = 'auto';
  return body;
}

function fillBody(body: HTMLElement, opened: OpenedMessage, message: ReadMessage): void {
  const { rich, links } = opened;
  if (rich && showsSomething(rich.nodes)) {
    body.classList.add('rich');
    if (rich.imageCount > 0) body.append(imageBar(rich, message));
    buildRich(body, rich.nodes, message);
    return;
  }
  const { text, preview } = bodyToShow(opened);
  body.classList.toggle('read-body-preview', preview);
  fillPlainBody(body, text, links);
}

/** The words of a plain body, and whether they are only the first few that were kept with the heading. */
function bodyToShow({ text, integrity, preview }: OpenedMessage): { text: string; preview: boolean } {
  if (text) return { text, preview: false };
  if (integrity === 'ok') return { text: '(no readable text in this message)', preview: false };
  return { text: preview, preview: preview !== '' };
}

/** Only said when nothing at all is left to read and something visible was refused. */
function withheldNote({ rich, text }: OpenedMessage): HTMLElement[] {
  if (!rich?.blocked || !rich.blockedVisible || text || showsSomething(rich.nodes)) return [];
  return [
    make('p', 'fine', 'This message carried no plain-text version, and none of its formatting could be shown safely.'),
  ];
}

/** In the main process's own words: nothing was verified, and nothing here may sound as if it were. */
function securedNote({ secured: { kind, scheme, note } }: OpenedMessage): HTMLElement[] {
  if (kind === 'none' || !note) return [];
  return [make('p', `fine secured secured-${kind}`, scheme ? `${scheme}: ${note}` : note)];
}
