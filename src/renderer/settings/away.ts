/*
 * Shows and saves one mailbox's out-of-office reply and forwarding. fillAway reads the settings
 * and paints them, and records in shownFor whose they are; saveAway checks the boxes, stores them
 * for that same mailbox and says what will happen. Both wait on calls during which another mailbox
 * may be taken in hand, so each compares mailboxes again before it touches the pane.
 */
import type { AwaySettings } from '../../bridge/operations/new-mail.ts';
import { call } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { mail, mailboxAddress } from './mail.ts';
import { savesItself, settingBox } from './saving.ts';

/** Whose settings stand in the pane. They are saved to that mailbox, whichever is in hand by then. */
let shownFor: number | null = null;
/** What stands in the pane is not whole. It waits there until another mailbox is taken in hand. */
let isUnfinished = false;

const awayControls = savesItself(['ooo-on', 'ooo-text', 'ooo-from', 'ooo-to', 'fwd-on', 'fwd-to'], saveAway);

export async function fillAway(): Promise<void> {
  const mailbox = mail().mailbox();
  if (mailbox === null) return;
  const settings = await call(vtr.away(mailbox));
  // Edits to the mailbox shown are kept. Edits to another one are kept too, as they are still to
  // be saved, unless saveAway refused them: then the new mailbox is painted over them.
  const waits = awayControls.isEdited && (mailbox === shownFor || !isUnfinished);
  if (mailbox !== mail().mailbox() || waits) return;
  // Filling the same mailbox again leaves the note, so the outcome of a save is not wiped.
  if (mailbox !== shownFor) $('away-note').textContent = '';
  // Set in the same step as the painting, with no wait between, so a save cannot pair one
  // mailbox's boxes with another's number.
  shownFor = mailbox;
  paintAway(settings, mailboxAddress(mailbox) || 'this mailbox');
}

function paintAway({ enabled, message, from, to, why, forwarding }: AwaySettings, address: string): void {
  $('ooo-on-label').textContent = `Send an out-of-office reply from ${address}`;
  $('fwd-on-label').textContent = `Forward new mail arriving at ${address} to another address`;
  settingBox('ooo-on').checked = enabled;
  $('ooo-text', HTMLTextAreaElement).value = message;
  settingBox('ooo-from').value = from;
  settingBox('ooo-to').value = to;
  settingBox('fwd-on').checked = forwarding.enabled;
  settingBox('fwd-to').value = forwarding.to;
  $('ooo-state').textContent = enabled ? REPLYING[why] : 'Nobody is being replied to automatically.';
}

const REPLYING: Record<AwaySettings['why'], string> = {
  away: 'Replying now, once per person.',
  'not-yet': 'Set, but not replying until the from-date.',
  over: 'The back-on date has passed, so nothing is being sent.',
};

async function saveAway(): Promise<string | undefined> {
  const mailbox = shownFor;
  // It may have been removed meanwhile.
  if (mailbox === null || !mailboxAddress(mailbox)) return;
  const message = $('ooo-text', HTMLTextAreaElement).value.trim();
  const forwarding = { enabled: settingBox('fwd-on').checked, to: settingBox('fwd-to').value.trim() };
  // Cleared on every attempt, so only a refusal in this one sets it again.
  isUnfinished = false;
  const refuse = (why: string): string => {
    isUnfinished = true;
    $('away-note').textContent = why;
    return why;
  };
  // Only checked while forwarding is on: a half-typed address does not stop it from being switched
  // off.
  const whyNot = forwarding.enabled ? whyNotForward(settingBox('fwd-to'), forwarding.to) : null;
  if (whyNot) return refuse(`Not on yet — ${whyNot}`);
  if (settingBox('ooo-on').checked && message === '') return refuse('Not on yet — write what it says first.');
  const [from, to] = [settingBox('ooo-from').value, settingBox('ooo-to').value];
  // This compares text, which agrees with the calendar for dates written year first, such as
  // '2031-02-09' before '2031-02-10'. Equal dates pass, and so does a range with one end empty.
  if (from && to && to < from) return refuse('That did not save — check the dates.');
  const stored = await call(
    vtr.setAway(mailbox, { enabled: settingBox('ooo-on').checked, message, from, to, forwarding }),
  );
  // Another mailbox may have been painted during the call, and this answer must not land in its
  // boxes or note.
  if (mailbox !== shownFor) return;
  const address = mailboxAddress(mailbox) || 'this mailbox';
  // What was typed since is saved next.
  if (!awayControls.isEdited) paintAway(stored, address);
  $('away-note').textContent = whatWillHappen(stored, address);
}

/** The main process never forwards to these, so the pane must not say that it will. */
function whyNotForward(field: HTMLInputElement, to: string): string | null {
  if (to === '') return 'enter the address to forward to.';
  // Emptiness is tested first because an empty field that is not required counts as valid.
  if (!field.checkValidity()) return 'that is not a whole email address.';
  // Addresses of all the mailboxes count, not just those of the one shown, since mail could
  // otherwise be sent round between them.
  const own = mail()
    .mailboxes()
    .flatMap(({ email, identities }) => [email, ...identities.map(({ address }) => address)]);
  return own.some((address) => address.toLowerCase() === to.toLowerCase())
    ? 'that is one of your own addresses.'
    : null;
}

function whatWillHappen({ enabled, answering, why, forwarding }: AwaySettings, address: string): string {
  const replies = answering
    ? `Senders who write to ${address} will get one reply each.`
    : enabled && why === 'not-yet'
      ? 'Saved — it starts on your from-date.'
      : enabled && why === 'over'
        ? 'Saved, but the back-on date has already passed.'
        : '';
  const forwards = forwarding.enabled ? `New mail will also be sent to ${forwarding.to}.` : '';
  // An empty half drops out, so no stray space is left. With a reply not yet due and forwarding
  // on, both sentences appear; with neither, the last text stands in.
  return [replies, forwards].filter(Boolean).join(' ') || 'Nothing will be sent automatically.';
}
