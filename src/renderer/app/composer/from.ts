import type { Identity } from '../../../bridge/operations/identities.ts';
import { VTR_ADDRESSES } from '../../kit/addresses.ts';
import { $, make } from '../../kit/elements.ts';
import { accounts, addressOfMailbox } from '../state.ts';
import { Autosave } from './autosave.ts';
import { afterDraftChange } from './draft-count.ts';
import { noteComposer } from './notes.ts';
import { signOffFor, swapSignOff } from './sign-off.ts';
import { isUnderway, setSender, type Writing, writing } from './state.ts';

type Sender = Pick<Identity, 'key' | 'accountId' | 'aliasId' | 'address' | 'name'>;

/** Every address a message could be sent from. */
export const composerIdentities = (): Sender[] =>
  accounts.flatMap(({ id, email, identities }): Sender[] =>
    identities.length > 0
      ? identities
      : [{ key: String(id), accountId: id, aliasId: null, address: email, name: null }],
  );

const isFrom = ({ account, aliasId }: Pick<Writing, 'account' | 'aliasId'>, sender: Sender): boolean =>
  sender.accountId === account && sender.aliasId === aliasId;

export function paintFromPicker(): void {
  const senders = composerIdentities();
  const options = senders.map((sender) => {
    const option = make('option', '', VTR_ADDRESSES.fromHeader(sender.address, sender.name));
    option.value = sender.key;
    option.selected = writing !== null && isFrom(writing, sender);
    return option;
  });
  $('c-from').replaceChildren(...options);
  $('c-from-row').hidden = senders.length < 2;
}

const LEFT_AS_IT_IS =
  'The sign-off in the message has been left as it is — the other mailbox signs off differently, so change it by hand if you want to.';

function saySentFrom(address: string, isSignedOff: boolean): void {
  const from = `This message will be sent from ${address}.`;
  if (isSignedOff) noteComposer(from);
  else noteComposer(`${from} ${LEFT_AS_IT_IS}`, `Sent from ${address}. The sign-off was left as it is.`);
}

/** Another From was chosen. One change at a time, and Send waits for it. */
export function changeFrom(key: string): void {
  const of = writing;
  if (of)
    isUnderway(
      of,
      of.underway.then(() => changeSender(of, key)),
    );
}

/** Addresses were added or removed. What was to go from one that is gone goes from its mailbox. */
export function refreshSenders(): void {
  paintFromPicker();
  const of = writing;
  if (!of || composerIdentities().some((sender) => isFrom(of, sender))) return;
  const own = composerIdentities().find(({ accountId, aliasId }) => accountId === of.account && aliasId === null);
  if (!own) return;
  changeFrom(own.key);
  void of.underway.then(() => {
    if (of === writing) noteComposer(`That address was removed, so this message will be sent from ${own.address}.`);
  });
}

async function changeSender(of: Writing, key: string): Promise<void> {
  const sender = composerIdentities().find((each) => each.key === key);
  if (!sender || isFrom(of, sender)) return;
  const { accountId: account, aliasId, address } = sender;
  const signOff = await signOffFor(account, aliasId);
  if (of !== writing) return;
  if (account === of.account) {
    const isSignedOff = swapSignOff(of, signOff);
    setSender(of, account, aliasId);
    of.autosave.signedWith(of.signOff);
    if (of.autosave.isWritten) of.autosave.touch();
    saySentFrom(address, isSignedOff);
  } else await moveToMailbox(of, sender, signOff);
  if (of === writing) paintFromPicker();
  await afterDraftChange();
}

/** A draft belongs to one mailbox: it is written anew in the other one, and only then thrown away in the first. */
async function moveToMailbox(
  of: Writing,
  { accountId: account, aliasId, address }: Sender,
  signOff: string,
): Promise<void> {
  const before = { account: of.account, aliasId: of.aliasId, signOff: of.signOff, autosave: of.autosave };
  const { isWritten } = before.autosave;
  const left = before.autosave.close().catch(() => {});
  const isSignedOff = swapSignOff(of, signOff);
  setSender(of, account, aliasId);
  const { isNew } = before.autosave;
  of.autosave = new Autosave(account, { ...of, isNew });
  const began = of.autosave.begin().then(
    () => true,
    () => false,
  );
  if (isWritten) of.autosave.touch();
  const isMoved = (await began) && (await of.autosave.settled());
  await left;
  const { row } = before.autosave;
  if (isMoved) {
    if (row !== null) vtr.discardDraft(before.autosave.account, row, true).catch(() => {});
    if (of === writing) saySentFrom(address, isSignedOff);
    return;
  }
  if (of !== writing) return;
  of.autosave.forget();
  swapSignOff(of, before.signOff);
  setSender(of, before.account, before.aliasId);
  of.autosave = new Autosave(before.autosave.account, { ...of, isNew }, row);
  if (isWritten) of.autosave.touch();
  else of.autosave.begin().catch(() => {});
  const old = addressOfMailbox(before.account) || 'the first one';
  noteComposer(`That message could not be moved to the other mailbox, so it is still from ${old}.`);
}

$('c-from', HTMLSelectElement).addEventListener('change', (event) => {
  if (event.target instanceof HTMLSelectElement) changeFrom(event.target.value);
});
