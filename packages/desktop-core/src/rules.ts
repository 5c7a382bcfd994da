/*
 * Decides what the user's rules do with a message, and proposes new rules from how earlier mail
 * was handled. Planning walks the rules in order, tests each one's conditions against the message
 * facts and turns its wishes into concrete actions, the first of each kind winning. Suggesting
 * counts messages per sender and turns clear habits into disabled rules. Nothing is carried out or
 * stored here; callers get plain data.
 */
import { addressOf, bareAddress, displayName, splitAddresses } from './addresses.ts';
import type { Ms, Rule, RuleProposal } from './records.ts';

export interface RuleFacts {
  from: string | null;
  to: string | null;
  cc: string | null;
  subject: string | null;
  preview: string | null;
  listUnsubscribe: true | null;
}

/**
 * `by` is the id of the rule that won this kind of action; `folder` comes only with a move and
 * `until` only with a snooze.
 */
export interface PlannedAction {
  action: string;
  by: string;
  folder?: string;
  until?: Ms;
}

type Condition = Rule['when'][number];

/** What the rules want done with one message. Each kind of action comes from the first rule that asks for it. */
export function planRules(rules: Rule[], facts: RuleFacts, o: { now: Ms }): { actions: PlannedAction[] } {
  const planned = new Map<string, PlannedAction>();
  for (const rule of rules) {
    if (!matches(rule, facts)) continue;
    for (const wanted of rule.then) {
      const action = plan(wanted, rule.id, o.now);
      // A wish that cannot be planned is null and takes no place, so a later rule may still supply
      // that kind. The map also keeps the order in which kinds were first planned.
      if (action !== null && !planned.has(action.action)) planned.set(action.action, action);
    }
    // Reached only by a rule that matched, even if it added no action itself.
    if (rule.stop) break;
  }
  return { actions: [...planned.values()] };
}

function plan(wanted: Rule['then'][number], by: string, now: Ms): PlannedAction | null {
  switch (wanted.action) {
    case 'done':
    case 'star':
    case 'read':
    case 'flagImportant':
      return { action: wanted.action, by };
    case 'snooze':
      // Missing or zero hours mean tomorrow morning; 2 hours add 7,200,000 ms.
      return { action: 'snooze', by, until: wanted.hours ? now + wanted.hours * HOUR : tomorrowMorning(now) };
    case 'move':
      return wanted.folder ? { action: 'move', by, folder: wanted.folder } : null;
    default:
      return null;
  }
}

const HOUR = 3_600_000;

function tomorrowMorning(now: Ms): Ms {
  const day = new Date(now);
  // `Date` carries an overflowing day into the next month: 31 January plus 1 gives 1 February,
  // 09:00 local time. Adding 24 hours instead would miss nine o'clock.
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1, 9).getTime();
}

/** A rule without conditions matches nothing: an unfinished rule must not clear an inbox. */
function matches(rule: Rule, facts: RuleFacts): boolean {
  // `every` is true for an empty list, so without the length check a rule that wants all
  // conditions would match every message.
  if (rule.enabled === false || rule.when.length === 0) return false;
  const holds = (condition: Condition) => meets(condition, facts);
  return rule.match === 'any' ? rule.when.some(holds) : rule.when.every(holds);
}

function meets({ field, op, value }: Condition, facts: RuleFacts): boolean {
  const wanted = value.trim().toLowerCase();
  // Every text contains the empty string, so a blank value would otherwise match everything.
  if (wanted === '') return false;
  switch (field) {
    case 'from':
      return meetsAddress(op, facts.from ?? '', wanted);
    case 'to':
      // Each recipient is tried alone, so `is`, `starts` and `ends` apply to one entry and not to
      // the whole header.
      return [...splitAddresses(facts.to), ...splitAddresses(facts.cc)].some((one) => meetsAddress(op, one, wanted));
    case 'subject':
      return meetsText(op, facts.subject ?? '', wanted);
    case 'body':
      return meetsText(op, facts.preview ?? '', wanted);
    case 'list':
      return op === 'is' && wanted === 'yes' && facts.listUnsubscribe === true;
    default:
      return false;
  }
}

function meetsAddress(op: string, written: string, wanted: string): boolean {
  const address = bareAddress(written);
  if (op === 'address') return address === bareAddress(wanted);
  // Only the whole domain counts: `shop.example` does not match mail from `mail.shop.example`.
  // Without the check for @, text that has none would itself be compared as a domain.
  if (op === 'domain') return address.includes('@') && address.split('@').at(-1) === wanted.replace(/^@/, '');
  return [written, address, displayName(written)].some((text) => meetsText(op, text, wanted));
}

/**
 * Expects `wanted` already trimmed and in lower case, as `meets` passes it; only the message's
 * text is folded here.
 */
function meetsText(op: string, written: string, wanted: string): boolean {
  const text = written.trim().toLowerCase();
  switch (op) {
    case 'contains':
      return text.includes(wanted);
    case 'is':
      return text === wanted;
    case 'starts':
      return text.startsWith(wanted);
    case 'ends':
      return text.endsWith(wanted);
    default:
      return false;
  }
}

/** Messages of one sender before a habit can be told from chance. */
const HABIT_MESSAGES = 5;
/**
 * Of 5 messages all 5 must be Done, since 4 is below 4.5; of 20, 18 are enough.
 */
const HABIT_SHARE = 0.9;
/**
 * Rows are taken from the front, so "the last" in the reason holds only if the caller passes the
 * newest first.
 */
const ROWS_LOOKED_AT = 2000;

/** Rules for senders whose mail is as good as always marked Done, and never answered. */
export function suggestRules(rows: { from: string; doneAt: Ms | null; repliedTo: 0 | 1 }[]): RuleProposal[] {
  const senders = new Map<string, { all: number; done: number; answered: boolean }>();
  for (const row of rows.slice(0, ROWS_LOOKED_AT)) {
    const address = addressOf(row.from);
    if (address === null) continue;
    const sender = senders.get(address) ?? { all: 0, done: 0, answered: false };
    sender.all += 1;
    if (row.doneAt !== null) sender.done += 1;
    if (row.repliedTo === 1) sender.answered = true;
    senders.set(address, sender);
  }
  return [...senders]
    .filter(([, { all, done, answered }]) => !answered && all >= HABIT_MESSAGES && done >= all * HABIT_SHARE)
    .sort(([, one], [, other]) => other.done - one.done)
    .map(([address, { all, done }]) => ({
      name: `Done: ${address}`,
      enabled: false,
      stop: false,
      match: 'all',
      when: [{ field: 'from', op: 'address', value: address }],
      then: [{ action: 'done' }],
      reason: `You marked ${done} of the last ${all} emails from ${address} Done.`,
    }));
}
