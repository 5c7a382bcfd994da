/*
 * Takes one address book through its whole life in a running program: filled from mail, imported
 * from two vCards, exported, merged, renamed, grouped and written to. It is a single test because
 * the steps build on each other, and the counts follow from the number of people found in mail:
 * plus 2 after the import, plus 1 after the merge. File dialogs are replaced by fixed answers, and
 * exports are read back from disk to see that no imported line was lost.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';

/**
 * 72 characters long. With the 27 of "PHOTO;ENCODING=b;TYPE=JPEG:" the exported line reaches 99,
 * past the 75 at which vCard lines are customarily folded, which is why exported joins folds
 * before lines are looked up.
 */
const PHOTO = `${'/9j/4AAQSkZJRgABAQAAAQABAAD/'.repeat(2)}2wBDAAgGBgcGBQ==`;

/** As a telephone of years ago writes it. */
const FROM_A_TELEPHONE = [
  'BEGIN:VCARD',
  'VERSION:2.1',
  'N;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:M=C3=BCller;J=C3=B6rg;;;',
  'FN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:J=C3=B6rg M=C3=BCller',
  'TEL;CELL:+49 170 1234567',
  'EMAIL;INTERNET:joerg@example.org',
  'PHOTO;ENCODING=BASE64;JPEG:',
  ` ${PHOTO}`,
  '',
  'END:VCARD',
  '',
].join('\r\n');

/**
 * Has the same e-mail address as the telephone card, which makes the two duplicates later. The
 * item1 prefix ties the label to its address. N lists family, given, middle name and prefix in
 * that order, which the rename further down relies on.
 */
const FROM_A_WEB_SERVICE = [
  'BEGIN:VCARD',
  'VERSION:3.0',
  'N:Bell;Ann;Mary;Dr.;',
  'FN:Dr. Ann Mary Bell',
  'ORG:Acme;Research',
  'item1.EMAIL;TYPE=INTERNET:joerg@example.org',
  'item1.X-ABLabel:Shared',
  'BDAY:1980-02-29',
  'CATEGORIES:myContacts',
  'END:VCARD',
  '',
].join('\r\n');

/**
 * The words of an earlier step may still be showing, so callers wait for a phrase that belongs to
 * their own step.
 */
const told = (live: LivePage, words: string) =>
  live.until(({ $ }, wanted) => !$('c-msg').hidden && $('c-msg').textContent.includes(wanted), words);

const names = (live: LivePage) =>
  live.run(() => [...document.querySelectorAll('#c-list .person-name')].map(({ textContent }) => textContent));

/** The next file dialogs answer with this path. */
const pick = (live: LivePage, path: string) =>
  live.program.run(({ shell }, chosen) => {
    // Open and save dialogs both answer with this path until the next pick, so one call can serve
    // an import and an export.
    shell.dialog.showOpenDialog = async () => ({ canceled: false, filePaths: [chosen] });
    shell.dialog.showSaveDialog = async () => ({ canceled: false, filePath: chosen });
  }, path);

/** The whole book as a file, its lines joined. */
async function exported(live: LivePage, people: number): Promise<string> {
  const file = join(live.computer.data, 'out.vcf');
  await pick(live, file);
  await live.click('#c-export');
  // The message is awaited before the file is read, so a file left by an earlier export is not
  // taken for the new one.
  await told(live, `Saved ${people} contacts.`);
  return readFileSync(file, 'utf8').replaceAll('\r\n ', '');
}

test('people come from mail and from files, are joined and grouped, and leave again without loss', async () => {
  await using live = await LivePage.withMail();
  await live.click('#view-contacts');
  await live.click('#c-seed');
  await told(live, 'Added ');
  const fromMail = await names(live);
  assert.ok(fromMail.length > 3 && !fromMail.some((name) => name.includes('larsen@')), fromMail.join());
  await live.click('#c-seed');
  await told(live, 'already here');
  assert.deepEqual(await names(live), fromMail);

  // The folder does not exist, so reading from this path fails and so does writing to it. One pick
  // covers both messages.
  await pick(live, join(live.computer.data, 'gone', 'people.vcf'));
  await live.click('#c-import');
  await told(live, 'That file could not be read.');
  await live.click('#c-export');
  await told(live, 'That could not be saved.');

  const file = join(live.computer.data, 'people.vcf');
  // Both texts end with a line break, so the second BEGIN:VCARD starts on a line of its own.
  writeFileSync(file, FROM_A_TELEPHONE + FROM_A_WEB_SERVICE);
  await pick(live, file);
  await live.click('#c-import');
  await told(live, '2 in the file: 2 new, 0 updated.');

  const written = await exported(live, fromMail.length + 2);
  // Looked up between line breaks, so only whole lines count. The quoted-printable name must come
  // back as plain letters, and the old BASE64;JPEG parameters as ENCODING=b;TYPE=JPEG.
  for (const line of [
    'N:Müller;Jörg;;;',
    `PHOTO;ENCODING=b;TYPE=JPEG:${PHOTO}`,
    'ORG:Acme;Research',
    'item1.X-ABLabel:Shared',
    'BDAY:1980-02-29',
    'CATEGORIES:myContacts',
  ]) {
    assert.ok(written.includes(`\r\n${line}\r\n`), line);
  }

  // They share an address. The telephone number of the one who is given up stays.
  await live.until(({ $ }) => $('c-dupes-go').textContent === '2 people share an address — review');
  await live.click('#c-dupes-go');
  // The first press only arms the button. Its changed label is awaited so that the second press is
  // taken as the confirmation, and null marks that last press, after which the merge message is
  // the sign.
  for (const words of ['Keep this one — press again', null]) {
    await live.click('.dupe-row:last-child button');
    if (words) await live.until((_page, wanted) => document.querySelector('.btn.armed')?.textContent === wanted, words);
  }
  await told(live, 'Merged 2 into one, 1 more brought across, 1 imported card could not be kept.');
  await live.until(({ $ }) => $('c-dupes').hidden);

  await live.run(({ $ }) => {
    $('c-search', HTMLInputElement).value = 'bell';
    // Setting value from script fires no event, so the search has to be told by hand.
    $('c-search').dispatchEvent(new Event('input'));
  });
  await live.until(() => document.querySelectorAll('#c-list .person').length === 1);
  await live.click('#c-list .person');
  await live.until(({ $ }) => $('c-card').textContent.includes('+49 170 1234567'));

  await live.click('[data-action="edit-person"]');
  await live.until(({ $ }) => !$('contact-editor').hidden);
  await live.run(({ $ }) => {
    $('c-name', HTMLInputElement).value = 'Dr. Ann Mary Carter';
  });
  await live.click('#c-save');
  await live.until(({ $ }) => $('c-card').querySelector('h2')?.textContent === 'Dr. Ann Mary Carter');
  // The name was typed as one line but is stored in parts. Carter must replace Bell as family name
  // while Ann, Mary and Dr. keep their places.
  assert.ok((await exported(live, fromMail.length + 1)).includes('\r\nN:Carter;Ann;Mary;Dr.;\r\n'));

  // A group is written to as one.
  await live.run(({ $ }) => {
    $('c-group-name', HTMLInputElement).value = 'The board';
    // An impatient second press makes no second group.
    for (const _press of [1, 2]) $('c-group-add').click();
  });
  // The group's name and its member count stand side by side in the text, so "The board0" is the
  // new group with nobody in it.
  await live.until(({ $ }) => $('c-groups').textContent === 'The board0');
  // It is offered at once to whoever is on screen.
  assert.equal(await live.run(({ $ }) => $('c-add-group').textContent), 'Add to group…The board');
  await live.run(({ $ }) => {
    $('c-search', HTMLInputElement).value = '';
    $('c-search').dispatchEvent(new Event('input'));
  });
  await live.until(
    (_page, count) => document.querySelectorAll('#c-list .person').length === count,
    fromMail.length + 1,
  );
  for (const [index, count] of [1, 2].entries()) {
    await live.click(`#c-list .person:nth-child(${index + 1})`);
    // The card must already show the person just clicked, or the change below could put the
    // previous one into the group a second time.
    await live.until(({ VtrContacts }, nth) => {
      const row = document.querySelector<HTMLElement>(`#c-list .person:nth-child(${nth})`);
      const shown =
        document.querySelector('#c-card h2')?.textContent === row?.querySelector('.person-name')?.textContent;
      return shown && VtrContacts.state.groups.length === 1;
    }, index + 1);
    await live.run(({ $ }) => {
      // Index 0 is the "Add to group…" prompt, so 1 is the first real group.
      $('c-add-group', HTMLSelectElement).selectedIndex = 1;
      $('c-add-group').dispatchEvent(new Event('change', { bubbles: true }));
    });
    await live.until(({ $ }, wanted) => $('c-groups').textContent === wanted, `The board${count}`);
  }
  await live.click('#c-groups .rail-item');
  await live.until(() => document.querySelectorAll('#c-card .dupe-row').length === 2);
  await live.click('#c-group-write');
  await live.until(({ $ }) => !$('composer').hidden && !$('mail').hidden);
  const to = await live.run(({ $ }) => $('c-to', HTMLTextAreaElement).value.split(', '));
  assert.deepEqual([to.length, to.every((address) => address.includes('@'))], [2, true]);
});
