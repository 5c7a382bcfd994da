import type { ReplyEnvelope } from '../../../bridge/operations/index.ts';
import { call } from '../../kit/call.ts';
import { accountId, accounts, type Row, unified } from '../state.ts';
import { orderNow } from './arrangement.ts';

interface MailboxAnswer<Answer> {
  id: number;
  got: Answer;
}

export const mailboxesOnScreen = (): number[] => {
  if (unified()) return accounts.map(({ id }) => id);
  return accountId === null ? [] : [accountId];
};

/** Asks all of them at once. The answers stand in the order of the mailboxes, whichever came first. */
export const askMailboxes = <Answer>(
  ask: (id: number) => Promise<ReplyEnvelope<Answer>>,
): Promise<MailboxAnswer<Answer>[]> =>
  Promise.all(mailboxesOnScreen().map(async (id) => ({ id, got: await call(ask(id)) })));

/** The rows of every answer. In All mailboxes each names its own mailbox. */
export const joinRows = <Joined extends object>(
  answers: MailboxAnswer<Joined[]>[],
): (Joined & { accountId?: number })[] =>
  answers.flatMap(({ id, got }) => (unified() ? got.map((row) => ({ ...row, accountId: id })) : got));

interface RowPage {
  rows: Row[];
  /** There are more. */
  capped: boolean;
  limit: number;
}

/** Each page came in the order asked for, so the first rows of all pages together are the first rows of everything. */
export function joinPages(answers: MailboxAnswer<RowPage>[]): RowPage {
  const rows = joinRows(answers.map(({ id, got }) => ({ id, got: got.rows }))).sort(orderNow());
  const limit = Math.max(0, ...answers.map(({ got }) => got.limit));
  return { rows: rows.slice(0, limit), limit, capped: rows.length > limit || answers.some(({ got }) => got.capped) };
}
