/*
 * Measures how many messages a second `putMail` stores and indexes, beside bare inserts into the
 * full-text table alone. Both ways write the same chunks, each to a new store, with one
 * transaction for a chunk, so the ratio shows what the rest of storing costs.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Store } from '@veltrane/desktop-core';
import { putMail } from '../filled-store.ts';
import { type MadeUpMail, madeUpMail, OWNER } from '../made-up-mail.ts';
import { inTurns, report, secondsOf, share } from './report.ts';

const ROUNDS = 3;
const MESSAGES = 20_000;
const CHUNK = 50;

/**
 * Made once and before any clock starts, so making up the mail is not measured.
 */
const mails = [...madeUpMail(MESSAGES)];
/**
 * 400 chunks, the second holding mails 50 to 99. `MESSAGES` has to be a multiple of `CHUNK`: a
 * remainder would be left out here but still counted in the rate.
 */
const chunks = Array.from({ length: MESSAGES / CHUNK }, (_, index) => mails.slice(index * CHUNK, (index + 1) * CHUNK));

async function measure(write: (store: Store, chunk: MadeUpMail[]) => void): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
  const store = new Store(join(folder, 'mail.db'));
  store.addAccount(OWNER);
  const seconds = await secondsOf(async () => {
    for (const chunk of chunks) write(store, chunk);
  });
  store.close();
  rmSync(folder, { recursive: true });
  return MESSAGES / seconds;
}

const { ours, bare } = await inTurns(ROUNDS, {
  ours: () => measure((store, chunk) => putMail(store, 1, chunk)),
  bare: () =>
    measure((store, chunk) =>
      store.transaction(() => {
        const add = store.sql('INSERT INTO message_search (subject, sender, body) VALUES (?, ?, ?)');
        for (const mail of chunk) add.run(mail.subject, mail.from, mail.text);
      }),
    ),
});
report('storing and indexing', `${ours.toFixed(0)} a second`);
report('  of the same full-text index alone', share(ours, bare));
