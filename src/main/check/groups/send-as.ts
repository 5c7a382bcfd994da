/*
 * Adds a second address to a mailbox, gives it a sign-off, sends a message from it, takes that
 * message back and removes the address again. Settings comes first, because the composer checks
 * need both the address and the two sign-offs that were filled in there. Page state is read
 * through small helpers that return plain values, and the row of the new address is found as the
 * last one in its list. At the end the address is removed and the mailbox's sign-off is cleared,
 * so neither is left for what runs next.
 */
import { OTHER_OWN, OWN } from '../seed.ts';
import { closeCard, fill, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

const TEAM = { address: 'team@example.org', name: 'Harbour Team' };
const OWN_WORDS = 'Robin Ashby';
const TEAM_WORDS = 'The harbour team';

/** Another address of a mailbox, with a sign-off of its own, from Settings to a sent message and back. */
export async function sendAs(t: CheckTools): Promise<void> {
  await openPane(t, 'identity');
  await fill(t, '#alias-address', TEAM.address);
  await fill(t, '#alias-name', TEAM.name);
  await t.press('#alias-add');
  // Two rows mean the mailbox's own address and then the new one. Later selectors rely on this
  // order when they take the last child.
  await t.until(({ $ }) => $('alias-list').children.length === 2);
  const added = await t.page(({ $ }) => ({
    buttons: [...$('alias-list').children].map((row) => row.querySelectorAll('button').length > 0),
    note: $('alias-note').textContent,
  }));
  // An array joins with commas, so this text says that the first row has no button and the second
  // has at least one.
  t.say(added.buttons.join() === 'false,true', 'the mailbox itself cannot be removed from its addresses');
  t.say(added.note.includes(TEAM.address), 'the new address is named', added.note);

  await checkSignOffs(t);
  await t.photograph('alias-sign-off.png');
  await closeCard(t);
  await checkComposer(t);

  await openPane(t, 'identity');
  await t.press('#alias-list li:last-child .btn:last-child');
  const isAlone = await t.until(({ $ }) => $('alias-list').children.length === 1);
  t.say(isAlone, 'the address can be removed again');
  // checkSignOffs filled this box in, and removing the address does not touch it here.
  await fill(t, '#sig-text', '');
  await closeCard(t);
}

/**
 * Reads the last row together with the mailbox's own box in one page step, so that both sign-offs
 * come from the same moment. It is called once while the address follows its mailbox and once
 * after it has words of its own.
 */
const teamRow = (t: CheckTools) =>
  t.page(({ $ }) => {
    const row = $('alias-list').lastElementChild;
    const [name, signOff] = [row?.querySelector('input'), row?.querySelector('textarea')];
    // Folds font, size and top border into one string, so that two boxes can be compared with a
    // single equality.
    const look = (box: Element | null | undefined): string => {
      if (!box) return '';
      const { fontFamily, fontSize, borderTop } = getComputedStyle(box);
      return [fontFamily, fontSize, borderTop].join();
    };
    return {
      words: signOff?.value ?? '',
      caption: signOff?.closest('.field')?.previousElementSibling?.textContent ?? '',
      canFollow: [...(row?.querySelectorAll('button') ?? [])].some(
        (button) => button.offsetHeight > 0 && button.textContent.includes('sign-off'),
      ),
      isAlike: look(name) === look(signOff),
      mailbox: $('sig-text', HTMLTextAreaElement).value,
      note: $('alias-note').textContent,
    };
  });

/**
 * Needs the identity pane open with the new address last. The mailbox's words go in first, because
 * following can be seen only while the address has none of its own.
 */
async function checkSignOffs(t: CheckTools): Promise<void> {
  const isSaid = (words: string) =>
    t.until(({ $ }, wanted) => $('alias-list').lastElementChild?.textContent.includes(wanted), words);
  await fill(t, '#sig-text', OWN_WORDS);
  // The row copies the mailbox's words after a moment, so reading it straight after the fill could
  // find the old ones.
  await t.until(({ $ }, words) => $('alias-list').querySelector('textarea')?.value === words, OWN_WORDS);
  const follows = await teamRow(t);
  t.say(
    follows.words === OWN_WORDS && follows.caption.startsWith('Using this mailbox') && !follows.canFollow,
    'it signs off like its mailbox until it has words of its own',
    follows.caption,
  );
  await fill(t, '#alias-list li:last-child textarea', TEAM_WORDS);
  await isSaid('its own sign-off');
  const own = await teamRow(t);
  t.say(own.words === TEAM_WORDS && own.canFollow, 'with words of its own, there is a way back', own.caption);
  // Compares the mailbox's box with what was typed before the address got its words, which shows
  // that the second fill did not write through to it.
  t.say(own.mailbox === OWN_WORDS, '⛔ those of the mailbox stay', own.mailbox);
  t.say(own.note === `Sign-off saved for ${TEAM.address}.`, 'it says that they are saved', own.note);
  t.say(own.isAlike, 'both boxes of the address look alike');
}

/** Chooses the team's address, and waits until the message is from it. */
async function chooseTeam(t: CheckTools): Promise<string[]> {
  const labels = await t.page(({ $ }, address) => {
    const picker = $('c-from', HTMLSelectElement);
    const options = [...picker.options];
    // Setting the value of a select picks the option but fires no change event, so that is sent on
    // the next line.
    picker.value = options.find(({ label }) => label.includes(address))?.value ?? '';
    picker.dispatchEvent(new Event('change', { bubbles: true }));
    return options.map(({ label }) => label);
  }, TEAM.address);
  // The labels are already in hand, but the composer may still be switching. Callers go on to
  // compare the body or the draft, which makes sense only once the sender has changed.
  await t.until(({ vtrComposerAlias }) => vtrComposerAlias() !== null);
  return labels;
}

/**
 * Uses two messages: the first is only looked at and closed, the second is written, kept as a
 * draft, sent and taken back.
 */
async function checkComposer(t: CheckTools): Promise<void> {
  const body = () => t.page(({ $ }) => $('c-body').textContent);
  await t.press('#btn-write');
  const before = await body();
  await chooseTeam(t);
  // chooseTeam waits for the sender alone, so the words under the message need a wait of their
  // own.
  await t.until(({ $ }, words) => $('c-body').textContent.includes(words), TEAM_WORDS);
  const after = await body();
  t.say(before.includes(OWN_WORDS), 'a new message is signed off for its mailbox', before);
  t.say(after.includes(TEAM_WORDS) && !after.includes(OWN_WORDS), 'the sign-off goes with the sender', after);
  await t.press('#composer-close');

  await t.write({ to: 'third@elsewhere.example', subject: 'From the team', body: 'All of us say hello.' });
  // Announces an edit by hand and then waits for a draft row. Without one there would be nothing
  // to compare after the sender changes.
  await t.page(({ $ }) => $('c-subject').dispatchEvent(new Event('input', { bubbles: true })));
  await t.until(({ vtrDraftRow }) => vtrDraftRow() !== null);
  const row = await t.page(({ vtrDraftRow }) => vtrDraftRow());
  const labels = await chooseTeam(t);
  const isWhole = labels.includes(`${TEAM.name} <${TEAM.address}>`);
  t.say(labels.length === 3 && isWhole, 'From counts addresses, not mailboxes', labels.join(', '));
  const isOthers = labels.some((label) => label.includes(OWN)) && labels.some((label) => label.includes(OTHER_OWN));
  t.say(isOthers, 'beside both mailboxes');
  const rowNow = await t.page(({ vtrDraftRow }) => vtrDraftRow());
  // A different row would mean that the change of sender had stored the draft a second time.
  t.say(row !== null && rowNow === row, '⛔ the draft stays where it is', row);

  await t.press('#c-send');
  const isSent = await t.until(({ $ }) => $('composer').hidden && $('undo').offsetHeight > 0);
  // The joined list equals OWN only if it holds that single entry; none or two would fail. The
  // entry expected is the mailbox, not the team's address.
  t.say(isSent && t.senders('From the team').join() === OWN, 'it is sent');
  await t.press('#undo-btn');
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
  const back = await t.page(({ $ }) => $('c-from', HTMLSelectElement).selectedOptions[0]?.label ?? '');
  t.say(back.includes(TEAM.address), 'and comes back on the address that it went from', back);
  await t.press('#composer-close');
  await t.until(({ $ }) => $('composer').hidden);
}
