import { COLLEAGUE, OWN } from '../seed.ts';
import { fill } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

const SURNAME = COLLEAGUE.name.split(' ').at(-1) ?? '';
const TELEPHONE = '020 7946 0958';

/** An empty book that fills itself, tells the truth about itself, and writes to several people as one. */
export async function addressBook(t: CheckTools): Promise<void> {
  await t.press('[data-view="contacts"]');
  await t.until(({ $ }) => $('c-list').querySelector('.empty'));
  const seen = await t.page(({ $ }) => ({
    drawn: ['mail', 'calendar', 'contacts'].filter((view) => $(view).offsetHeight > 0).join(),
    words: $('c-list').textContent,
    isOffered: $('c-seed').offsetHeight > 0,
  }));
  t.say(seen.drawn === 'contacts', 'the address book is a view of its own', seen.drawn);
  t.say(/import|email/i.test(seen.words) && seen.isOffered, 'an empty book says how it is filled', seen.words);

  const names = await checkFilling(t);
  await checkFinding(t, names);
  await checkCard(t);
  await checkOrders(t);
  await checkPane(t);
  await checkRightClick(t);
  await checkSamePerson(t);
  await checkGroup(t);
}

const namesIn = (t: CheckTools): Promise<string[]> =>
  t.page(({ $ }) => [...$('c-list').querySelectorAll('.person-name')].map(({ textContent }) => textContent));

const told = async (t: CheckTools, words: string): Promise<string> => {
  await t.until(({ $ }, wanted) => !$('c-msg').hidden && $('c-msg').textContent.includes(wanted), words);
  return t.page(({ $ }) => $('c-msg').textContent);
};

async function checkFilling(t: CheckTools): Promise<string[]> {
  await t.press('#c-seed');
  const first = await told(t, 'Added');
  await t.until(({ $ }) => $('c-list').querySelector('.person'));
  const names = await namesIn(t);
  t.say(/Added \d+ p/.test(first) && names.length >= 3, 'one press adds the people of the mailbox', first);
  t.say(names.includes(COLLEAGUE.name), 'by the names they write under', names.join(', '));
  t.say(!names.some((name) => name.toLowerCase().includes(OWN)), '⛔ nobody is among their own contacts');
  const count = await t.page(({ $ }) => $('c-count').textContent);
  t.say(count === `${names.length} contacts`, 'the count is of people', count);

  await t.press('#c-seed');
  const second = await told(t, 'already here');
  const isSame = (await namesIn(t)).length === names.length;
  t.say(/already here/i.test(second) && isSame, '⛔ a second press adds nobody, and says so', second);
  return names;
}

/** Types into the search box, and waits for a list of so many people. */
async function search(t: CheckTools, words: string, people: number): Promise<string[]> {
  await fill(t, '#c-search', words);
  await t.until(({ $ }, wanted) => $('c-list').querySelectorAll('.person').length === wanted, people);
  return namesIn(t);
}

async function checkFinding(t: CheckTools, everybody: string[]): Promise<void> {
  const found = await search(t, SURNAME.toLowerCase(), 1);
  t.say(found.join() === COLLEAGUE.name, 'a surname finds one person, whatever its capitals', found.join(', '));
  const none = await search(t, '%', 0);
  const words = await t.page(({ $ }) => $('c-list').textContent);
  t.say(none.length === 0, '⛔ "%" is a letter like any other');
  t.say(words === 'Nobody here matches “%”.', 'finding nobody is not an empty book', words);
  await search(t, '', everybody.length);
}

async function openColleague(t: CheckTools): Promise<void> {
  await t.pressNamed('#c-list .person', SURNAME);
  await t.until(({ $ }, name) => $('c-card').querySelector('h2')?.textContent === name, COLLEAGUE.name);
}

async function checkCard(t: CheckTools): Promise<void> {
  await openColleague(t);
  const address = await t.page(({ $ }) => $('c-card').querySelector('.card-value button')?.textContent);
  t.say(address === COLLEAGUE.address, 'the card offers to write to their address', address);

  const edit = async (): Promise<void> => {
    await t.press('#c-card [data-action="edit-person"]');
    await t.until(({ $ }) => $('contact-editor').offsetHeight > 0);
  };
  await edit();
  const example = await t.page(({ $ }) => {
    const box = $('c-fields').querySelector<HTMLInputElement>('.field-label');
    if (!box) return null;
    box.value = 'Work';
    box.dispatchEvent(new Event('input', { bubbles: true }));
    return box.placeholder;
  });
  t.say(example === 'Email', 'an address without a name shows what it will be called', example);
  await t.press('#c-save');
  await t.until(({ $ }) => $('c-card').querySelector('.card-kind')?.textContent === 'Work');
  const kind = await t.page(({ $ }) => $('c-card').querySelector('.card-kind')?.textContent);
  t.say(kind === 'Work', 'a name that was typed is what the card calls it', kind);
  await edit();
  const kept = await t.page(({ $ }) => $('c-fields').querySelector<HTMLInputElement>('.field-label')?.value);
  t.say(kept === 'Work', 'and it is stored', kept);
  await t.press('#contact-close');
}

async function checkOrders(t: CheckTools): Promise<void> {
  const before = await namesIn(t);
  const sorted = async (order: string, first: string | undefined): Promise<string[]> => {
    await fill(t, '#c-sort', order);
    await t.until(({ $ }, name) => $('c-list').querySelector('.person-name')?.textContent === name, first ?? '');
    return namesIn(t);
  };
  const changed = await sorted('changed', COLLEAGUE.name);
  const isMoved = changed[0] === COLLEAGUE.name && changed.length === before.length && before[0] !== COLLEAGUE.name;
  t.say(isMoved, 'whoever was changed last can lead the list', changed.join(', '));
  const back = await sorted('name', before[0]);
  t.say(back.join() === before.join(), 'and going back gives exactly the earlier list', back.join(', '));
}

async function checkPane(t: CheckTools): Promise<void> {
  const seen = await t.page(async ({ $ }) => {
    const grip = $('people-grip');
    const width = () => grip.parentElement?.offsetWidth ?? 0;
    const press = async (key: string) => {
      grip.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
      await new Promise(requestAnimationFrame);
    };
    const first = width();
    await press('ArrowRight');
    const [wider, spoken] = [width(), grip.ariaValueText ?? ''];
    await press('Home');
    const bounds = [Number(grip.ariaValueMin), Number(grip.ariaValueMax)] as const;
    return { first, wider, spoken, bounds, back: width() };
  });
  t.say(seen.wider > seen.first && seen.back === seen.first, 'the list is made wider by a key, and put back');
  t.say(/^Contact list \d+ pixels wide$/.test(seen.spoken), 'its width is read out', seen.spoken);
  const [least, most] = seen.bounds;
  t.say(least > 0 && most > least, 'and how narrow and wide it can be', seen.bounds.join(' to '));
}

async function checkRightClick(t: CheckTools): Promise<void> {
  const id = await t.page(
    ({ $ }, surname) =>
      [...$('c-list').querySelectorAll<HTMLElement>('.person')].find((each) => each.textContent.includes(surname))
        ?.dataset.id ?? '',
    SURNAME,
  );
  for (const [action, wanted] of [
    ['copy-address', COLLEAGUE.address],
    ['copy-name', COLLEAGUE.name],
  ]) {
    const copied = await t.copied(`person:${action}`, { kind: 'person', id });
    t.say(copied === wanted, `a right-click on somebody does ${action}`, copied);
  }
}

async function checkSamePerson(t: CheckTools): Promise<void> {
  await t.page(
    async ({ call, VtrContacts }, { name, address }, telephone) => {
      const fields = [
        { kind: 'email' as const, label: null, value: address },
        { kind: 'tel' as const, label: null, value: telephone },
      ];
      const again = { id: null, fullName: name, organisation: 'Acme', note: 'Prefers the phone.', fields };
      await call(vtr.saveContact(again));
      await VtrContacts.refreshPeople();
    },
    COLLEAGUE,
    TELEPHONE,
  );
  await t.until(({ $ }) => $('c-dupes').offsetHeight > 0);
  await t.press('#c-dupes-go');
  const has = await t.page(({ $ }) => [...$('c-card').querySelectorAll('.dupe-who')].map((line) => line.textContent));
  const canChoose = has.length === 2 && has.some((line) => line.includes('Acme') && line.includes('a note'));
  t.say(canChoose, 'two of the same person are noticed, each with what is known of them', has.join(' | '));
  await t.press('#c-card .dupe-row button');
  const asks = await t.page(({ $ }) => $('c-card').querySelector('.dupe-row button')?.textContent ?? '');
  t.say(asks.includes('press again'), '⛔ joining them takes two presses', asks);
  await t.press('#c-card .dupe-row button');
  const done = await told(t, 'Merged');
  t.say(/Merged 2 into one, \d+ more brought across/.test(done), 'and says what came across', done);
  t.say(await t.until(({ $ }) => $('c-dupes').hidden), '⛔ then nobody is there twice');
  await openColleague(t);
  const card = await t.page(({ $ }) => $('c-card').textContent);
  t.say(card.includes(TELEPHONE), '⛔ the number of the one who was given up is kept');
}

async function checkGroup(t: CheckTools): Promise<void> {
  const look = await t.page(({ $ }) => {
    const [box, button] = [$('c-group-name'), $('c-group-add')];
    const { borderBottomWidth, borderBottomRightRadius, fontFamily } = getComputedStyle(box);
    return {
      isDrawn: borderBottomWidth !== '0px' && borderBottomRightRadius !== '0px',
      isAlike:
        fontFamily === getComputedStyle(button).fontFamily && Math.abs(box.offsetHeight - button.offsetHeight) <= 2,
    };
  });
  t.say(look.isDrawn && look.isAlike, 'the box for a new group looks like the button beside it');
  await t.page(({ $ }) => {
    $('c-group-name', HTMLInputElement).value = 'The board';
  });
  await t.press('#c-group-add');
  await t.until(({ $ }) => $('c-groups').textContent.includes('The board'));
  for (const place of [1, 2]) {
    await t.press(`#c-list .person:nth-child(${place})`);
    await t.until(({ $ }, nth) => {
      const name = $('c-list').querySelector(`.person:nth-child(${nth}) .person-name`)?.textContent;
      return $('c-card').querySelector('h2')?.textContent === name;
    }, place);
    await t.page(({ $ }) => {
      $('c-add-group', HTMLSelectElement).selectedIndex = 1;
      $('c-add-group').dispatchEvent(new Event('change', { bubbles: true }));
    });
    await t.until(({ $ }, count) => $('c-groups').textContent === `The board${count}`, place);
  }
  const entry = await t.page(({ $ }) => $('c-groups').textContent);
  t.say(entry === 'The board2', 'people are put into a group from their own cards, and counted', entry);

  await t.press('#c-groups .rail-item');
  await t.until(({ $ }) => $('c-group-write').offsetHeight > 0);
  const lines = await t.page(({ $ }) => [...$('c-card').querySelectorAll('.dupe-who')].map((line) => line.textContent));
  const isTold = lines.length === 2 && lines.every((line) => /.+ — \S+@\S+/.test(line));
  t.say(isTold, 'its card says where a message would go', lines.join(' | '));
  await t.press('#c-group-write');
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
  const to = await t.page(({ $ }) => $('c-to', HTMLTextAreaElement).value);
  const isAddressed = to.split(', ').length === 2 && to.split(', ').every((address) => address.includes('@'));
  t.say(isAddressed, '⭐ a group is written to as one', to);
  await t.press('#composer-close');
}
