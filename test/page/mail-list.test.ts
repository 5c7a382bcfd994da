import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';

/** What stands in the list, from top to bottom. */
const subjects = (live: LivePage): Promise<string[]> =>
  live.run(() => [...document.querySelectorAll('#list .msg-subj')].map((line) => line.textContent));

/** Answers to this question of the page's come after a while. */
const slow = (live: LivePage, question: 'inbox' | 'search', ms: number): Promise<void> =>
  live.program.run(
    ({ frame }, name, wait) => {
      const mailbox = frame.mailbox as unknown as Record<string, (...given: unknown[]) => unknown>;
      const answer = mailbox[name]?.bind(mailbox);
      mailbox[name] = async (...given) => {
        const answered = await answer?.(...given);
        await new Promise((resolve) => setTimeout(resolve, wait));
        return answered;
      };
    },
    question,
    ms,
  );

const letter = (index: number) =>
  `From: Person ${index} <person${index}@example.net>\r\nTo: ann.larsen@example.org\r\nSubject: Letter ${index}\r\n` +
  `Message-ID: <letter-${index}@example.net>\r\nDate: ${new Date(Date.UTC(2025, 0, 1, 0, index)).toUTCString()}\r\n\r\nHello.`;

test('two hundred rows are redrawn under the pointer, the keyboard and the picks without losing them', async () => {
  await using live = await LivePage.open();
  for (let index = 0; index < 210; index += 1) live.imap.deliver('INBOX', letter(index));
  await live.addMailbox('ann.larsen@example.org');
  await live.reload();
  await live.until(({ items }) => items.length === 200);

  const places = () =>
    live.run(({ items }) => {
      const row = document.querySelector<HTMLElement>('[data-held]');
      return {
        subject: items[Number(row?.dataset.index)]?.subject,
        top: Math.round(row?.getBoundingClientRect().top ?? 0),
        focused: document.activeElement === row?.querySelector('.msg-star'),
        picked: [...document.querySelectorAll('.msg.picked .msg-subj')].map((line) => line.textContent),
      };
    });
  const moved = await live.run(() => {
    const rows = document.querySelectorAll<HTMLElement>('#list .msg');
    const top = () => Math.round(rows[92]?.getBoundingClientRect().top ?? 0);
    rows[90]?.scrollIntoView({ block: 'center' });
    const before = top();
    rows[90]?.querySelector<HTMLElement>('.msg-pick')?.click();
    const after = top();
    rows[92]?.querySelector<HTMLElement>('.msg-pick')?.click();
    rows[100]?.scrollIntoView({ block: 'center' });
    rows[100]?.querySelector<HTMLElement>('.msg-star')?.focus();
    if (rows[100]) rows[100].dataset.held = '';
    return after - before;
  });
  assert.ok(Math.abs(moved) <= 1, `the next row to pick went ${moved} px from under the pointer`);
  const before = await places();
  assert.deepEqual([before.subject, before.focused, before.picked], ['Letter 109', true, ['Letter 119', 'Letter 117']]);

  live.imap.deliver('INBOX', letter(500));
  await live.getMail();
  await live.until(({ items }) => items[0]?.subject === 'Letter 500');
  assert.deepEqual(await places(), before);
});

test('an answer that comes late is not painted over a newer list', async () => {
  await using live = await LivePage.withMail();
  await slow(live, 'search', 300);
  await live.run(({ $, refreshList }) => {
    $('q', HTMLInputElement).value = 'receipt';
    const late = refreshList();
    document.querySelector<HTMLElement>('[data-state="theirs"]')?.click();
    return late;
  });
  assert.deepEqual(await subjects(live), ['Photos from the summer party', 'Permit for the jetty']);
});

test('a mailbox that was left can no longer be acted in', async () => {
  await using live = await LivePage.withMail();
  const other = await live.addMailbox('ann@second.example');
  await live.reload();
  await slow(live, 'inbox', 300);
  const atOnce = await live.run(({ switchAccount, items, targetThread }, id) => {
    const before = items.length;
    void switchAccount(id);
    return [before > 0, document.querySelectorAll('#list .msg').length, targetThread()];
  }, other);
  assert.deepEqual(atOnce, [true, 0, null]);

  const canFetch = await live.run(({ $, syncNow, showAllMailboxes }) => {
    void syncNow();
    const before = $('btn-sync', HTMLButtonElement).disabled;
    void showAllMailboxes();
    return [before, $('btn-sync', HTMLButtonElement).disabled];
  });
  assert.deepEqual(canFetch, [true, false]);
});
