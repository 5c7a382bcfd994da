import assert from 'node:assert/strict';
import { beforeEach, type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { FileFault, type Store } from '@veltrane/desktop-core';
import type { MailboxRecord } from '../../bridge/operations/mailboxes.ts';
import type { BrowserWindow } from '../../shell/index.ts';
import { ImapError } from '../../sync/refusals.ts';
import type { Notifier } from '../desktop/notifier.ts';
import type { MailTray } from '../desktop/tray.ts';
import { built, frame } from '../frame.ts';
import type { FetchOptions } from '../mailbox/fetch.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { checkMinutes, poll } from './poll.ts';

/** Conversations that wait on the person, by mailbox, beside a hundred in the Trash. */
let waiting: Map<number, number>;
let told: unknown[];
let pace: string | null;
/** Messages that lists do not show yet, since they are being rebuilt. */
let refilling: number;
/** Conversations that a rule is about to move to Junk. */
let leaving: string[];
let sync: (accountId: number, options: FetchOptions) => Promise<void>;

beforeEach(() => {
  waiting = new Map([
    [1, 3],
    [2, 5],
  ]);
  told = [];
  pace = null;
  refilling = 0;
  leaving = [];
  frame.store = {
    refilling: () => ({ lists: refilling, search: 0 }),
    threadCounts: ({ accountId, skipFolders }: { accountId: number; skipFolders: string[] }) => ({
      yours: (waiting.get(accountId) ?? 0) + (skipFolders.includes('Trash') ? 0 : 100),
    }),
    nextDue: () => null,
    threads: () => [
      ...leaving.map((threadId) => ({ threadId, from: 'Win <win@b.c>', subject: 'You won' })),
      { threadId: 'lunch', from: 'Ann <ann@b.c>', subject: 'Lunch?' },
    ],
  } as unknown as Store;
  frame.mailbox = {
    list: () => [
      { id: 1, hasPassword: true },
      { id: 2, hasPassword: false },
    ],
    triageSkips: () => ['Trash'],
    pref: () => pace,
    leaving: () => new Set(leaving),
    sync: (accountId: number, options: FetchOptions) => sync(accountId, options),
  } as Partial<Record<keyof Mailbox, unknown>> as Mailbox;
  frame.tray = { setWaiting: (count: number) => told.push(count) } as unknown as MailTray;
  frame.notifier = { arrived: (notice: unknown) => told.push(notice) } as unknown as Notifier;
  const webContents = { send: (...push: unknown[]) => told.push(push) };
  frame.lookTimer = null;
  frame.mainWindow = { isDestroyed: () => false, webContents } as unknown as BrowserWindow;
});

/** What a fetch tells the page and the person when it brings these conversations, then the tray and every window. */
async function toldAfter(t: TestContext, added: number, incoming: number, spam: string[] = []): Promise<unknown[]> {
  sync = async (accountId, { onFetched }) => {
    await turn();
    waiting.set(accountId, (waiting.get(accountId) ?? 0) + added);
    leaving = spam;
    onFetched?.({ incoming } as Parameters<typeof onFetched>[0]);
    await turn();
    waiting.set(accountId, (waiting.get(accountId) ?? 0) - leaving.length);
    leaving = [];
  };
  told = [];
  poll();
  await turn();
  await turn();
  t.mock.timers.tick(500);
  return told;
}

test('a person hears of new mail only when more conversations wait on them', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const arrived = ['vtr:mail-arrived', { accountId: 1, fetched: 12 }];
  const notice = { accountId: 1, subject: 'Lunch?' };
  const look = ['vtr:mail-arrived', { accountId: 0, fetched: 0 }];
  assert.deepEqual(await toldAfter(t, 0, 0), [look, 8], 'the mailbox that cannot be fetched still counts');
  assert.deepEqual(await toldAfter(t, 0, 12), [arrived, look, 8]);
  const one = { ...notice, count: 4, added: 1, from: 'Ann <ann@b.c>' };
  assert.deepEqual(await toldAfter(t, 1, 12), [arrived, one, look, 9]);
  assert.deepEqual(await toldAfter(t, 3, 12), [arrived, { ...notice, count: 7, added: 3, from: null }, look, 12]);
  const other = { ...notice, count: 8, added: 1, from: 'Ann <ann@b.c>' };
  assert.deepEqual(await toldAfter(t, 2, 12, ['spam']), [arrived, other, look, 13], 'a rule files the rest as junk');
  assert.deepEqual(await toldAfter(t, 1, 0), [look, 14], 'it came back from Later');
  refilling = 1;
  assert.deepEqual(await toldAfter(t, 500, 12), [arrived, look, 514], 'it came long ago');
});

test('a fetch without a network is made again soon, and then ever more rarely', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  t.mock.method(console, 'log', () => {});
  let tries = 0;
  sync = async () => {
    tries += 1;
    throw new ImapError({ code: 'HOST_NOT_FOUND', message: 'offline' }, { code: 'EAI_AGAIN' });
  };
  poll();
  const triedAt: number[] = [];
  for (let second = 0; second < 3600; second += 10) {
    await turn();
    if (tries > triedAt.length) triedAt.push(second);
    t.mock.timers.tick(10_000);
  }
  assert.deepEqual(triedAt, [0, 20, 60, 140, 300]);
});

test('a fetch that fails is one line in the log', async (t) => {
  const log = t.mock.method(console, 'log', () => {});
  sync = async () => {
    throw new Error('The server did not answer.');
  };
  poll();
  await turn();
  built('mailbox').list = () => {
    throw new Error('The disk is full.');
  };
  poll();
  await turn();
  assert.deepEqual(
    log.mock.calls.map((call) => call.arguments),
    [
      ['[sync]', 'The server did not answer.'],
      ['[sync]', 'The disk is full.'],
    ],
  );
  assert.deepEqual(told, []);
  sync = async () => {
    throw new FileFault('DISK_FULL', 'This computer is out of disk space.');
  };
  built('mailbox').list = () => [{ id: 1, hasPassword: true } as MailboxRecord];
  poll();
  await turn();
  assert.deepEqual(told, [['vtr:fetch-trouble', 'This computer is out of disk space.']], 'it does not pass by itself');
});

test('mail is fetched every ten minutes unless another offered pace was chosen', () => {
  const paces = [null, '', ' ', '7', 'often', '0', '30'].map((stored) => {
    pace = stored;
    return checkMinutes();
  });
  assert.deepEqual(paces, [10, 10, 10, 10, 10, 0, 30]);
});
