import type { Ms } from '../records.ts';
import type { Store } from './index.ts';

export function queueRuleAction(
  store: Store,
  a: { accountId: number; threadId: string; action: string; target: string; byRule: string; now: Ms },
): { queued: boolean } {
  throw new Error('queueRuleAction: not built yet');
}

export function owedRuleActions(
  store: Store,
  a: { accountId: number; limit?: number },
): { id: number; action: string; thread_id: string; target: string }[] {
  throw new Error('owedRuleActions: not built yet');
}

export function ruleActionDone(store: Store, id: number): void {
  throw new Error('ruleActionDone: not built yet');
}

export function ruleActionFailed(store: Store, id: number, message: string): { givenUp: boolean } {
  throw new Error('ruleActionFailed: not built yet');
}

export function recordAutoSend(
  store: Store,
  a: { accountId: number; kind: 'ooo' | 'forward'; to: string; at: Ms; messageId?: string | null },
): void {
  throw new Error('recordAutoSend: not built yet');
}

export function lastAutoSend(
  store: Store,
  a: { accountId: number; kind: 'ooo' | 'forward'; to: string },
): { kind: string; to: string; at: Ms } | null {
  throw new Error('lastAutoSend: not built yet');
}

export function autoSendCount(store: Store, a: { accountId: number; kind: 'ooo' | 'forward'; since: Ms }): number {
  throw new Error('autoSendCount: not built yet');
}

export function autoSentFor(
  store: Store,
  a: { accountId: number; kind: 'ooo' | 'forward'; messageId: string },
): boolean {
  throw new Error('autoSentFor: not built yet');
}
