/*
 * Turns a rule into one English sentence, and holds the words for fields and comparisons that it
 * is built from. A field, comparison or action without words here appears under its stored name.
 */
import type { Rule } from '@veltrane/desktop-core/records';
import { folderPath } from '../../kit/folder-names.ts';

/** What a condition can look at, with its words in the editor. */
export const WHEN_FIELDS: readonly (readonly [field: string, label: string])[] = [
  ['from', 'the sender'],
  ['to', 'a recipient'],
  ['subject', 'the subject'],
  ['body', 'the message'],
  ['list', 'it is a mailing list'],
];

/** How it compares: the words in the editor, then those in a sentence. */
export const WHEN_OPS: readonly (readonly [op: string, label: string, words: string])[] = [
  ['contains', 'contains', 'contains'],
  ['is', 'is exactly', 'is'],
  ['starts', 'starts with', 'starts with'],
  ['ends', 'ends with', 'ends with'],
  ['domain', 'is at the domain', 'is at'],
  ['address', 'has the address', 'has the address'],
];

const ACTION_WORDS: Record<string, string> = {
  done: 'mark it done',
  star: 'star it',
  snooze: 'put it away',
  read: 'mark it read',
  flagImportant: 'flag it',
};

function conditionWords({ field, op, value }: Rule['when'][number]): string {
  // This field is a plain yes or no, so its comparison and value are left out of the sentence.
  if (field === 'list') return 'it is from a mailing list';
  const looksAt = WHEN_FIELDS.find(([name]) => name === field)?.[1] ?? field;
  const compares = WHEN_OPS.find(([name]) => name === op)?.[2] ?? op;
  return `${looksAt} ${compares} “${value}”`;
}

const actionWords = ({ action, folder = '' }: Rule['then'][number]): string =>
  action === 'move' ? `file it into ${folderPath(folder)}` : (ACTION_WORDS[action] ?? action);

/**
 * With match "any", a sender at example.org, a subject containing invoice, and the actions star
 * and read, this gives: When the sender is at “example.org” or the subject contains “invoice”,
 * star it and mark it read. Empty lists give "When nothing, do nothing."
 */
export function describeRule({ match, when, then }: Pick<Rule, 'match' | 'when' | 'then'>): string {
  const conditions = when.map(conditionWords).join(match === 'any' ? ' or ' : ' and ') || 'nothing';
  return `When ${conditions}, ${then.map(actionWords).join(' and ') || 'do nothing'}.`;
}
