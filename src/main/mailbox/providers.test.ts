import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { forgetMxAnswers, guessSettings, guessSettingsDeep, useGoogleSignIn, useMicrosoftSignIn } from './providers.ts';

afterEach(() => {
  useGoogleSignIn(false);
  useMicrosoftSignIn(false);
  forgetMxAnswers();
});

test('an address alone names the server and the way to sign in', () => {
  const guesses: [string, string, string, Partial<ReturnType<typeof guessSettings>>][] = [
    [' ANN@GMAIL.COM ', 'Gmail', 'imap.gmail.com', { blocked: true, soon: true }],
    ['ann@hotmail.co.uk', 'Outlook', 'outlook.office365.com', { blocked: true, soon: false }],
    ['ann@yahoo.fr', 'Yahoo', 'imap.mail.yahoo.com', { blocked: false, shape: 'letters16' }],
    ['ann@me.com', 'iCloud', 'imap.mail.me.com', { blocked: false, shape: 'apple' }],
    ['ann@firm.example', 'firm.example', 'imap.firm.example', { blocked: false }],
    ['ann', 'your provider', '', { blocked: false }],
  ];
  for (const [email, label, host, more] of guesses) {
    const guess = guessSettings(email);
    assert.deepEqual({ ...guess, label, host, port: 993, ...more }, guess);
  }
  useGoogleSignIn(true);
  useMicrosoftSignIn(true);
  assert.deepEqual([guessSettings('ann@gmail.com').google, guessSettings('ann@gmail.com').steps?.length], [true, 3]);
  assert.equal(guessSettings('ann@live.com').label, 'Outlook.com');
});

test('a company is recognised by who takes its mail, asked once, and answered afresh', async () => {
  const asked: string[] = [];
  const exchangers: Record<string, string[]> = {
    'ms.example': ['alt1.aspmx.l.google.com', 'ms-example.mail.protection.outlook.com.'],
    'google.example': ['ASPMX.L.GOOGLE.COM'],
    'own.example': ['mx.notmail.protection.outlook.com.own.example'],
  };
  const resolveMx = async (domain: string) => {
    asked.push(domain);
    return (exchangers[domain] ?? Promise.reject(new Error('ENOTFOUND'))) as string[];
  };
  const labelOf = async (domain: string) => (await guessSettingsDeep(`ann@${domain}`, { resolveMx })).label;

  assert.equal(await labelOf('ms.example'), 'Microsoft 365');
  assert.equal((await guessSettingsDeep('ann@ms.example', { resolveMx })).blocked, true);
  useMicrosoftSignIn(true);
  const { microsoft, steps } = await guessSettingsDeep('ann@ms.example', { resolveMx });
  assert.deepEqual([microsoft, steps?.length], [true, 2]);
  assert.match(steps?.[1]?.link ?? '', /adminconsent/);

  assert.equal(await labelOf('google.example'), 'Google Workspace');
  assert.equal(await labelOf('own.example'), 'own.example');
  assert.equal(await labelOf('own.example'), 'own.example');
  assert.equal(await labelOf('gone.example'), 'gone.example');
  assert.equal(await labelOf('gone.example'), 'gone.example');
  assert.equal(await labelOf('gmail.com'), 'Gmail');
  assert.deepEqual(asked, ['ms.example', 'google.example', 'own.example', 'gone.example', 'gone.example']);

  const never = () => new Promise<string[]>(() => {});
  assert.equal(
    (await guessSettingsDeep('ann@slow.example', { resolveMx: never, waitMs: 5 })).host,
    'imap.slow.example',
  );
});
