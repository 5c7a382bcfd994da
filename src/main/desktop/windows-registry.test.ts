import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDefault, readValue, registered, shouldAsk } from './default-app.ts';
import { findEntry, promoteOnce } from './promote.ts';

const PROGRAM = 'C:\\Program Files\\Veltrane Mail\\mail.exe';
const ENTRY = 'HKEY_CURRENT_USER\\Control Panel\\NotifyIconSettings\\22';
const LISTING = `
HKEY_CURRENT_USER\\Control Panel\\NotifyIconSettings\\11\r
    ExecutablePath    REG_SZ    C:\\Program Files\\Other\\mail.exe\r
\r
${ENTRY}\r
    ExecutablePath    REG_SZ    c:\\program files\\veltrane mail\\MAIL.EXE\r
\r
HKEY_CURRENT_USER\\Control Panel\\NotifyIconSettings\\33\r
    ExecutablePath    REG_SZ    ${PROGRAM}\r
`;

/** A registry that holds these, by the last word of the question. */
const registry =
  (answers: Record<string, string | null>, asked: string[][] = []) =>
  async (args: readonly string[]) => {
    asked.push([...args]);
    const out = answers[args[0] === 'add' ? 'add' : (args.at(-1) ?? '')] ?? null;
    return { ok: out !== null, out: out ?? '' };
  };

test('the icon comes out of the overflow once, and never against what the person has decided', async () => {
  const outcome = (answers: Record<string, string | null>, asked?: string[][]) =>
    promoteOnce(PROGRAM, { platform: 'win32', ask: registry(answers, asked) });
  const asked: string[][] = [];
  assert.equal(await outcome({ ExecutablePath: LISTING, add: '' }, asked), 'promoted');
  assert.deepEqual(asked.at(-1), ['add', ENTRY, '/v', 'IsPromoted', '/t', 'REG_DWORD', '/d', '1', '/f']);
  assert.equal(await outcome({ ExecutablePath: LISTING, IsPromoted: '0x0', add: '' }), 'user has decided');
  assert.equal(await outcome({ ExecutablePath: LISTING }), 'could not write');
  assert.equal(await outcome({ ExecutablePath: '' }), 'no entry yet');
  assert.equal(await outcome({}), 'no notify-icon settings');
  assert.equal(findEntry(LISTING, ''), null);
});

test('the program is on offer for email links when the installer has listed it', async () => {
  const line = (data: string) =>
    `\r\nHKEY_X\\RegisteredApplications\r\n    Veltrane Mail Client    REG_SZ${data}\r\n\r\n`;
  assert.equal(readValue(line('    Software\\Veltrane\\Mail Client')), 'Software\\Veltrane\\Mail Client');
  assert.equal(readValue(line('')), '');
  assert.equal(readValue('ERROR: The system was unable to find the key'), null);
  assert.equal(await registered(registry({ 'Veltrane Mail Client': line('    Software\\X') })), true);
  assert.equal(await registered(registry({ 'Veltrane Mail Client': line('') })), false);
});

test('a person is asked about email links only when it is known that they open elsewhere', async () => {
  const opens = (path: string) => ({
    getApplicationInfoForProtocol: async () => ({ path, name: '', icon: undefined as never }),
  });
  assert.equal(await isDefault(opens('c:/program files/Veltrane Mail/./MAIL.exe'), PROGRAM), true);
  assert.equal(await isDefault(opens(''), PROGRAM), false);
  assert.equal(await isDefault({}, PROGRAM), null);

  const asked = { platform: 'win32', packaged: true, registered: true, isDefault: false, said: '' };
  const facts = { ...asked, hasMailbox: true, checklist: false };
  assert.equal(shouldAsk(facts), true);
  const reasons: Partial<typeof facts>[] = [
    { platform: 'linux' },
    { packaged: false },
    { registered: false },
    { isDefault: true },
    { isDefault: null as never },
    { said: 'no' },
    { hasMailbox: false },
    { checklist: true },
  ];
  for (const reason of reasons) assert.equal(shouldAsk({ ...facts, ...reason }), false, JSON.stringify(reason));
});
