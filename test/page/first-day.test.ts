import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { ANN, deliverSamples } from '../support/sample-mail.ts';
import { type } from '../support/writing.ts';

test('from the welcome to an answer that lies in Sent', async () => {
  await using live = await LivePage.open();
  deliverSamples(live.imap);
  await live.click('#hello-go');
  const { host, port } = live.imap.address;
  await live.run(
    ({ $ }, fields) => {
      for (const [id, value] of Object.entries(fields)) Object.assign($(id), { value });
      $('in-email').dispatchEvent(new Event('change', { bubbles: true }));
    },
    { 'in-email': ANN, 'in-pass': 'secret' },
  );
  await live.until(({ $ }) => $('in-host', HTMLInputElement).value !== '');
  await live.run(
    ({ $ }, fields) => {
      for (const [id, value] of Object.entries(fields)) {
        Object.assign($(id), { value });
        for (const kind of ['input', 'change']) $(id).dispatchEvent(new Event(kind, { bubbles: true }));
      }
      $('btn-connect').click();
    },
    {
      'in-host': host,
      'in-port': `${port}`,
      'in-tls': 'starttls',
      'in-smtp-host': host,
      'in-smtp-port': `${live.smtp.port}`,
    },
  );
  await live.until(({ $ }) => ['yours', 'theirs', 'none'].every((court) => Number($(`n-${court}`).textContent) > 0));

  const subject = 'Harbour site visit on Thursday';
  await live.read(subject);
  await live.run(({ $ }) => $('reader').querySelector<HTMLElement>('[data-action=reply]')?.click());
  await live.until(({ $ }) => !$('composer').hidden);
  // What is quoted speaks of an attachment. That asks nothing.
  await type(live, 'Thursday at ten is fine.');
  await live.click('#c-send');
  await live.until(({ $ }) => $('composer').hidden);
  await live.click('#undo-btn');
  await live.until(({ $ }) => !$('composer').hidden && $('c-body').textContent?.startsWith('Thursday at ten'));
  await live.click('#c-send');
  await live.until(({ $ }) => $('composer').hidden);
  await live.program.run(async ({ frame }) => {
    await frame.mailbox?.flushOutbox(1, { now: Date.now() + 20_000 });
  });
  const [sent] = live.smtp.messages;
  assert.deepEqual(sent?.to, ['emma.torres@northwind.example']);
  assert.match(String(sent?.raw), /^In-Reply-To: <harbour@example\.org>\r$/m);
  assert.match(String(sent?.raw), /^> Hi Ann,\r$/m);

  await live.run(async ({ syncNow, switchView, openFolder }) => {
    await syncNow();
    await switchView('theirs');
    await openFolder('Sent');
  });
  // The inbox is fetched first, and Sent after it.
  await live.until(
    ({ items }, wanted) =>
      items[0]?.subject === `Re: ${wanted}` && items[0].preview?.startsWith('Thursday at ten is fine.'),
    subject,
  );
});
