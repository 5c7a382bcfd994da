import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  addressList,
  bareAddress,
  type PlannedAction,
  planRules,
  Refusal,
  type Rule,
  type RuleProposal,
  suggestRules,
} from '@veltrane/desktop-core';
import { messageOf } from '../log.ts';
import { isSetAside } from './folder-use.ts';
import { syncedFolders } from './folders.ts';
import type { Mailbox } from './index.ts';
import { type NewMessage, newestArrival, newMail } from './new-mail.ts';
import { accountPref, pref, setAccountPref, setPref } from './prefs.ts';

export interface RulesApplied {
  applied: number;
  byRule: Record<string, number>;
}

/** What rules did with the mail that a fetch brought. */
export interface Ruled {
  rulesApplied: number;
  rulesByRule: Record<string, number>;
}

export interface Drained {
  filed: number;
  /** 1 when any move is still to be made. */
  owed: 0 | 1;
  givenUp: number;
}

const MOST_RULES = 200;
const MOST_PARTS = 10;
const LONGEST_NAME = 120;
const LONGEST_VALUE = 200;

/** Messages between two turns of the event loop: with many rules more would hold up every window. */
const MESSAGES_A_TURN = 10;
/** Rules are proposed from what became of this many of the newest messages. */
const HABIT_MESSAGES = 2000;

export function rules(mailbox: Mailbox, accountId: number | null): Rule[] {
  const all = storedRules(mailbox);
  return accountId === null ? all : all.filter((rule) => rule.accountId === null || rule.accountId === accountId);
}

function storedRules(mailbox: Mailbox): Rule[] {
  try {
    return rulesFrom(JSON.parse(pref(mailbox, 'rules') || '[]'));
  } catch {
    mailbox.log('rules config could not be read; treating as empty');
    return [];
  }
}

export function setRules(mailbox: Mailbox, list: unknown): { count: number } {
  const saved = rulesFrom(list);
  setPref(mailbox, 'rules', JSON.stringify(saved));
  return { count: saved.length };
}

/** Builds every rule anew from what a page, a file or the store holds. */
function rulesFrom(list: unknown): Rule[] {
  return listUpTo(MOST_RULES, list).map((entry, position) => {
    const { id, name, enabled, stop, when, accountId, match, then } = fieldsOf(entry);
    return {
      id: text(id) || `r${position}`,
      name: text(name).slice(0, LONGEST_NAME) || 'Rule',
      enabled: enabled !== false,
      stop: Boolean(stop),
      when: listUpTo(MOST_PARTS, when).map((condition) => {
        const { field, op, value } = fieldsOf(condition);
        return { field: text(field), op: text(op), value: text(value).slice(0, LONGEST_VALUE) };
      }),
      // What is no id names no mailbox; null would name every one.
      accountId: accountId === null || accountId === undefined ? null : Number(accountId) || 0,
      // A typo must never widen a rule that takes mail out of an inbox.
      match: text(match).toLowerCase() === 'any' ? 'any' : 'all',
      then: listUpTo(MOST_PARTS, then).map((wanted) => {
        const { action, hours, folder } = fieldsOf(wanted);
        return {
          action: text(action),
          ...(hours === undefined ? {} : { hours: Number(hours) || 0 }),
          ...(folder === undefined ? {} : { folder: text(folder).trim().slice(0, LONGEST_VALUE) }),
        };
      }),
    };
  });
}

const listUpTo = (most: number, value: unknown): unknown[] => (Array.isArray(value) ? value.slice(0, most) : []);

const text = (value: unknown): string => (value === null || value === undefined ? '' : String(value));

function fieldsOf(entry: unknown): Record<string, unknown> {
  if (typeof entry === 'object' && entry !== null) return { ...entry };
  throw new Refusal('BAD_RULES', 'Those rules could not be read, so nothing was changed.');
}

export function applyRules(
  mailbox: Mailbox,
  accountId: number,
  options: { since?: number; now?: number },
): RulesApplied {
  const pass = rulePass(mailbox, accountId, options);
  for (;;) {
    const step = pass.next();
    if (step.done) return step.value;
  }
}

/** What a fetch calls. Never fails: a broken rule must not cost anybody their mail. */
export async function ruleNewMail(mailbox: Mailbox, accountId: number): Promise<Ruled> {
  try {
    const pass = rulePass(mailbox, accountId, {});
    for (;;) {
      const step = pass.next();
      if (step.done) {
        const { applied, byRule } = step.value;
        if (applied > 0) mailbox.log(`rules moved ${applied} conversation(s)`);
        return { rulesApplied: applied, rulesByRule: byRule };
      }
      await nextTurn();
    }
  } catch (failure) {
    mailbox.log(`rules could not be applied: ${messageOf(failure)}`);
    return { rulesApplied: 0, rulesByRule: {} };
  }
}

/**
 * Runs the rules over the mail that arrived since the last pass, a few messages a step. What they do and the mark that
 * moves past those messages are one write. A caller with a `since` of its own is trying rules out: the mark stays.
 */
function* rulePass(
  mailbox: Mailbox,
  accountId: number,
  { since, now = Date.now() }: { since?: number; now?: number },
): Generator<undefined, RulesApplied> {
  const enabled = rules(mailbox, accountId).filter((rule) => rule.enabled);
  const byRule = new Map<string, number>();
  let mark = since ?? (Number(accountPref(mailbox, accountId, 'rulesSeen')) || 0);
  const moveMark = (arrival: number) => {
    mark = arrival;
    if (since === undefined) setAccountPref(mailbox, accountId, 'rulesSeen', String(arrival));
  };

  if (enabled.length === 0) {
    // A rule acts on what arrives after it was switched on, not on what landed while it was off.
    const newest = newestArrival(mailbox, accountId, mark);
    if (newest !== null) moveMark(newest);
    return { applied: 0, byRule: {} };
  }
  for (;;) {
    const messages = newMail(mailbox, accountId, mark, MESSAGES_A_TURN);
    const last = messages.at(-1);
    if (!last) break;
    const done = mailbox.store.transaction(() => {
      moveMark(last.fetched_at);
      return messages
        .filter((message) => !message.passedOver && message.done_at === null)
        .flatMap((message) =>
          planRules(enabled, factsOf(message), { now }).actions.filter((action) =>
            act(mailbox, accountId, message.threadKey, action, now),
          ),
        );
    });
    for (const { by } of done) byRule.set(by, (byRule.get(by) ?? 0) + 1);
    yield;
  }
  const applied = [...byRule.values()].reduce((sum, count) => sum + count, 0);
  return { applied, byRule: Object.fromEntries(byRule) };
}

const factsOf = (message: NewMessage) => ({
  from: message.from_addr,
  to: message.to_addrs,
  cc: message.cc_addrs,
  subject: message.subject,
  preview: message.preview,
  listUnsubscribe: message.mailing_list ? (true as const) : null,
});

/** Tells the messages that a rule files in Trash or Junk. They may still lie where they came: the server is told later. */
export function isBoundForBin(mailbox: Mailbox, accountId: number, now: number): (message: NewMessage) => boolean {
  const enabled = rules(mailbox, accountId).filter((rule) => rule.enabled);
  const liesAside = isSetAside(mailbox, accountId);
  return (message) =>
    planRules(enabled, factsOf(message), { now }).actions.some(
      ({ folder }) => folder !== undefined && liesAside(folder),
    );
}

/** Conversations that are listed until a rule's move takes them to where nobody is told of mail. */
export function leaving(mailbox: Mailbox, accountId: number): Set<string> {
  const liesAside = isSetAside(mailbox, accountId);
  const chosen = syncedFolders(mailbox, accountId);
  const targets = new Set(mailbox.store.owedRuleActions({ accountId }).map(({ target }) => target));
  const unseen = [...targets].filter((folder) => liesAside(folder) || chosen?.includes(folder) === false);
  return new Set(mailbox.store.waitingToGo({ accountId, targets: unseen }));
}

/** Whether it did anything. A move is only written down: asking the server here would make every fetch wait for it. */
function act(mailbox: Mailbox, accountId: number, threadId: string, planned: PlannedAction, now: number): boolean {
  const { store } = mailbox;
  switch (planned.action) {
    case 'done':
      store.setDone({ accountId, threadId, done: true });
      return true;
    case 'star':
      store.setStarred({ accountId, threadId });
      return true;
    case 'snooze':
      store.snooze({ accountId, threadId, until: planned.until ?? null });
      return true;
    case 'move': {
      const { action, folder: target = '', by: byRule } = planned;
      return store.queueRuleAction({ accountId, threadId, action, target, byRule, now }).queued;
    }
    default:
      return false;
  }
}

export function drainRuleActions(
  mailbox: Mailbox,
  accountId: number,
  { limit = 100 }: { limit?: number },
): Promise<Drained> {
  return mailbox.drains.run(accountId, async () => {
    const { store } = mailbox;
    const drained = { filed: 0, givenUp: 0 };
    const tried = new Set<number>();
    const pressedAt = Date.now();
    // Looked up anew for each: a fetch that ends meanwhile asks for more, and this run answers it too.
    const next = () => store.owedRuleActions({ accountId, limit: tried.size + 1 }).find(({ id }) => !tried.has(id));
    for (let owed = next(); owed && tried.size < limit; owed = next()) {
      const { id, action, thread_id, target } = owed;
      tried.add(id);
      if (action !== 'move') {
        store.ruleActionDone(id);
        continue;
      }
      try {
        await mailbox.moveThread(accountId, thread_id, target, { byRule: true, pressedAt });
      } catch (failure) {
        const { givenUp } = store.ruleActionFailed(id, messageOf(failure));
        if (givenUp) {
          drained.givenUp += 1;
          mailbox.log(`gave up filing a conversation into ${target}: ${messageOf(failure)}`);
        }
        continue;
      }
      store.ruleActionDone(id);
      drained.filed += 1;
    }
    if (drained.filed > 0) mailbox.log(`rules filed ${drained.filed} conversation(s)`);
    return { ...drained, owed: store.owedRuleActions({ accountId, limit: 1 }).length > 0 ? 1 : 0 };
  });
}

export function suggestions(mailbox: Mailbox, accountId: number): RuleProposal[] {
  const written = mailbox.store
    .sql('SELECT DISTINCT to_addrs FROM messages INDEXED BY messages_written WHERE account_id = ? AND outbound = 1')
    .pluck()
    .all(accountId) as (string | null)[];
  const known = new Set(written.flatMap((recipients) => addressList(recipients)));
  const rows = mailbox.store
    .sql(`
      SELECT COALESCE(from_addr, '') AS "from", done_at AS doneAt FROM messages
      WHERE account_id = ? AND body_complete = 1 ORDER BY date_utc DESC LIMIT ${HABIT_MESSAGES}`)
    .all(accountId) as { from: string; doneAt: number | null }[];
  return suggestRules(rows.map((row) => ({ ...row, repliedTo: known.has(bareAddress(row.from)) ? 1 : 0 })));
}
