import type { LivePage } from './page.ts';
import { until } from './program.ts';

// What a person does in the composer, and what the store then holds.

export const write = (live: LivePage): Promise<void> => live.click('#btn-write');

/** Fills fields as typing does. */
export const fill = (live: LivePage, fields: Record<string, string>): Promise<void> =>
  live.run(({ $ }, given) => {
    for (const [id, value] of Object.entries(given)) {
      const field = $(id);
      field.focus();
      document.execCommand('selectAll');
      document.execCommand('insertText', false, value);
    }
  }, fields);

/** Types into the body as the keyboard does: one edit for each letter. */
export const type = (live: LivePage, words: string): Promise<void> =>
  live.run(({ $ }, text) => {
    $('c-body').focus();
    for (const letter of text) document.execCommand('insertText', false, letter);
  }, words);

export interface StoredDraft {
  id: number;
  mailbox: number;
  state: string;
  subject: string;
  text: string;
}

export const storedDrafts = async (live: LivePage): Promise<StoredDraft[]> => {
  const rows = await live.program.run(({ frame }) =>
    frame.store
      ?.sql('SELECT id, account_id AS mailbox, state, subject, body_text AS text FROM drafts ORDER BY id')
      .all(),
  );
  return rows as StoredDraft[];
};

/** Waits for drafts with these texts, in any order, and no others. */
export async function untilDrafts(live: LivePage, texts: string[]): Promise<void> {
  let found: string[] = [];
  await until(
    async () => {
      found = (await storedDrafts(live)).map(({ text }) => text.trim());
      return JSON.stringify(found.toSorted()) === JSON.stringify(texts.toSorted());
    },
    `drafts ${JSON.stringify(texts)}`,
  ).catch((failure) => {
    throw new Error(`${failure.message} There are ${JSON.stringify(found)}.`);
  });
}
