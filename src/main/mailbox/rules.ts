import type { Rule, RuleProposal } from '@veltrane/desktop-core';
import type { Mailbox } from './index.ts';

export interface RulesApplied {
  applied: number;
  byRule: Record<string, number>;
}

export interface Drained {
  filed: number;
  /** 1 when any move is still to be made. */
  owed: 0 | 1;
  givenUp: number;
}

export function rules(_mailbox: Mailbox, _accountId: number | null): Rule[] {
  throw new Error('not built yet');
}

export function setRules(_mailbox: Mailbox, _list: unknown): { count: number } {
  throw new Error('not built yet');
}

export function applyRules(
  _mailbox: Mailbox,
  _accountId: number,
  _options: { since?: number; now?: number },
): RulesApplied {
  throw new Error('not built yet');
}

/** What a fetch calls. Never fails: a broken rule must not cost anybody their mail. */
export function ruleNewMail(
  _mailbox: Mailbox,
  _accountId: number,
): { rulesApplied: number; rulesByRule: Record<string, number> } {
  throw new Error('not built yet');
}

export async function drainRuleActions(
  _mailbox: Mailbox,
  _accountId: number,
  _options: { limit?: number },
): Promise<Drained> {
  throw new Error('not built yet');
}

export function suggestions(_mailbox: Mailbox, _accountId: number): RuleProposal[] {
  throw new Error('not built yet');
}
