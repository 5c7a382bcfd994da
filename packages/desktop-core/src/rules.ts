import type { Ms } from './records.ts';

export interface Rule {
  id: string;
  name: string;
  enabled: boolean;
  stop: boolean;
  accountId: number | null;
  match: 'all' | 'any';
  when: { field: string; op: string; value: string }[];
  then: { action: string; hours?: number; folder?: string }[];
}

export interface RuleFacts {
  from: string | null;
  to: string | null;
  cc: string | null;
  subject: string | null;
  preview: string | null;
  listUnsubscribe: true | null;
}

export interface PlannedAction {
  action: string;
  by: string;
  folder?: string;
  until?: Ms;
}

export interface RuleProposal extends Omit<Rule, 'id' | 'accountId'> {
  reason: string;
}

export function planRules(rules: Rule[], facts: RuleFacts, o: { now: Ms }): { actions: PlannedAction[] } {
  throw new Error('planRules: not built yet');
}

export function suggestRules(rows: { from: string; doneAt: Ms | null; repliedTo: 0 | 1 }[]): RuleProposal[] {
  throw new Error('suggestRules: not built yet');
}
