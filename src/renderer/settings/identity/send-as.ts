/*
 * Lists the addresses a mailbox can send as, and lets the person add, name, sign off and remove
 * them. paintAliases matches the rows on the page to the mailbox's identities and notes which
 * mailbox they belong to. A change in a row goes to the main process, then refreshAliases reads
 * the mailboxes again and paints from the new record. Rows live on between paints, so a box keeps
 * its focus and half-typed words while the rest is brought up to date.
 */
import type { Identity } from '../../../bridge/operations/identities.ts';
import type { MailboxRecord } from '../../../bridge/operations/mailboxes.ts';
import { VTR_ADDRESSES } from '../../kit/addresses.ts';
import { call, messageOf } from '../../kit/call.ts';
import { $, make, oneAtATime, onPress, textButton } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { mail, mailboxRecord } from '../mail.ts';

/** Whose addresses are listed. */
let aliasesOf: number | null = null;

interface AliasRow {
  element: HTMLElement;
  /** Shows what is stored, but leaves a box alone that the person is typing in. */
  show(identity: Identity): void;
}

/**
 * The rows now on the page, by identity key. An entry and its element come and go together; an
 * entry without its element would keep that address from being drawn again.
 */
const aliasRows = new Map<string, AliasRow>();

const sayOfAliases = (text: string, line: string | null = null): void => sayShort($('alias-note'), text, line);

/**
 * With rows for a and b, and identities b and c, a is taken away, b is filled anew and c is added
 * at the end. Rows that stay are not moved, so the list keeps the order in which they were first
 * added.
 */
export function paintAliases({ id, identities }: MailboxRecord): void {
  aliasesOf = id;
  for (const [key, { element }] of aliasRows) {
    if (identities.some((identity) => identity.key === key)) continue;
    element.remove();
    aliasRows.delete(key);
  }
  for (const identity of identities) {
    // A null aliasId marks the mailbox's own address, which has nothing to edit here.
    const row = aliasRows.get(identity.key) ?? (identity.aliasId === null ? ownRow(identity) : aliasRow(identity));
    row.show(identity);
    if (aliasRows.has(identity.key)) continue;
    aliasRows.set(identity.key, row);
    $('alias-list').append(row.element);
  }
}

/** Reads the mailboxes anew: the composer offers these addresses too. */
export async function refreshAliases(): Promise<void> {
  await mail().refreshMailboxes();
  // There is no record when no mailbox was painted yet or when it has been removed; the rows then
  // stay as they are.
  const record = mailboxRecord(aliasesOf);
  if (record) paintAliases(record);
}

function ownRow({ address }: Identity): AliasRow {
  const line = make('div', 'fine');
  sayShort(
    line,
    'This mailbox. Messages are always sent by this address, whichever address they appear to come from.',
    'This mailbox. It always does the sending.',
  );
  return { element: make('li', 'alias-row', make('strong', '', address), line), show() {} };
}

function aliasRow({ accountId, aliasId, address }: Identity): AliasRow {
  // paintAliases comes here only when aliasId is not null, so the 0 just satisfies the type.
  const alias = aliasId ?? 0;
  const sendsAs = make('p', 'fine');
  const name = make('input');
  Object.assign(name, {
    type: 'text',
    maxLength: 200,
    spellcheck: false,
    placeholder: 'Leave empty to send as just the address',
    ariaLabel: `Name ${address} sends under`,
  });
  const caption = make('p', 'fine');
  const signOff = make('textarea');
  Object.assign(signOff, {
    rows: 2,
    maxLength: 2000,
    placeholder: 'Sign-off for this address',
    ariaLabel: `Sign-off for ${address}`,
  });
  const follow = textButton('Use the mailbox’s sign-off');
  const remove = textButton('Remove');
  remove.ariaLabel = `Remove ${address}`;

  /** Does it, says how it went, and shows what is stored then. */
  const change = async (work: () => Promise<string>, failed: string): Promise<void> => {
    // A rejection becomes the words to show, with the fallback for one that has no message.
    // Nothing is thrown on, so the refresh below follows a failure too and puts the stored value
    // back in a box that has lost focus.
    const said = await work().catch((failure) => messageOf(failure) || failed);
    sayOfAliases(said);
    // A failed refresh is passed over, so what was just said about the change still stands.
    await refreshAliases().catch(() => {});
  };
  const paintName = (): void => {
    const typed = name.value.trim();
    sendsAs.textContent = typed
      ? `Sends as ${VTR_ADDRESSES.fromHeader(address, typed)}`
      : 'Sends as just the address — no name.';
  };
  name.addEventListener('input', paintName);
  // The browser fires this when an edit is finished, not at each key, so one edit makes one save.
  // The preview above follows every key.
  name.addEventListener('change', () =>
    change(async () => {
      const { ok } = await call(vtr.renameAlias(accountId, alias, name.value));
      return ok ? `Saved for ${address}.` : 'That name could not be saved.';
    }, 'That name could not be saved.'),
  );
  signOff.addEventListener('change', () =>
    change(async () => {
      await call(vtr.setAliasSignature(accountId, alias, signOff.value));
      return `Sign-off saved for ${address}.`;
    }, 'That sign-off could not be saved.'),
  );
  onPress(follow, () =>
    change(async () => {
      // Not the same as saving an empty box: a sign-off of its own may be empty, and then the
      // address signs off with nothing. This goes back to the mailbox's words.
      await call(vtr.clearAliasSignature(accountId, alias));
      return `${address} signs off like this mailbox again.`;
    }, 'That could not be changed.'),
  );
  onPress(remove, () =>
    change(async () => {
      const { ok } = await call(vtr.removeAlias(accountId, alias));
      return ok ? `${address} removed. Messages already sent are not affected.` : 'That address could not be removed.';
    }, 'That address could not be removed.'),
  );

  const fields = [make('span', 'field', name), caption, make('span', 'field', signOff)];
  const buttons = make('div', 'button-row', follow, remove);
  return {
    element: make('li', 'alias-row', make('strong', '', address), sendsAs, ...fields, buttons),
    show(identity) {
      const fill = (box: HTMLInputElement | HTMLTextAreaElement, words: string): void => {
        // A refresh can arrive while the person types in this row. Filling the focused box would
        // wipe out what is not yet saved.
        if (box !== document.activeElement) box.value = words;
      };
      fill(name, identity.name ?? '');
      // The box shows the words in use, whether they are the address's own or the mailbox's; the
      // caption tells which.
      fill(signOff, identity.signature);
      paintName();
      follow.hidden = !identity.ownSignature;
      caption.textContent = !identity.ownSignature
        ? 'Using this mailbox’s sign-off. Type here to give this address one of its own.'
        : identity.signature.trim() === ''
          ? 'This address signs off with nothing.'
          : 'This address has its own sign-off.';
    },
  };
}

async function addAlias(): Promise<void> {
  const [address, name] = [$('alias-address', HTMLInputElement), $('alias-name', HTMLInputElement)];
  const typed = address.value.trim();
  if (typed === '') return sayOfAliases('Type the address you want to add.');
  if (aliasesOf === null) return;
  // A rejected call is given the same shape as a refusal, so the one check below handles both.
  const added = await call(vtr.addAlias(aliasesOf, typed, name.value)).catch((failure) => ({
    ok: false as const,
    why: messageOf(failure),
  }));
  if (!added.ok) return sayOfAliases(added.why || 'That address could not be added.');
  address.value = '';
  name.value = '';
  await refreshAliases();
  sayOfAliases(`${typed} added. You can pick it in the From line when you write.`, `${typed} added.`);
}

oneAtATime($('alias-add', HTMLButtonElement), addAlias);
for (const id of ['alias-address', 'alias-name']) {
  $(id).addEventListener('keydown', ({ key }) => {
    // Enter goes through the button, so that it meets the same oneAtATime handling as a click.
    if (key === 'Enter') $('alias-add').click();
  });
}
