import type { Rule, RuleProposal } from '@veltrane/desktop-core/records';
import { exactlyTrue, number, record, type Shape, type ShapesOf, text } from './shapes.ts';

export interface AwayChoice {
  enabled: boolean;
  message: string;
  /** "YYYY-MM-DD", or empty for no edge on that side. */
  from: string;
  to: string;
  /** Nothing leaves forwarding as it is. */
  forwarding?: { enabled: boolean; to: string } | null;
}

export interface AwaySettings extends AwayChoice {
  answering: boolean;
  why: 'not-yet' | 'over' | 'away';
  forwarding: { enabled: boolean; to: string };
}

/** What happens to mail as it arrives. */
export interface NewMailOperations {
  /** Those of every mailbox, in the order they run. */
  rules(): { rules: Rule[] };
  /** Replaces every rule by this list of `Rule`. Each is rebuilt before it is kept, whatever it holds. */
  setRules(rules: unknown): { count: number };
  /** Drawn from what the person does. They are off and not saved. */
  suggestions(accountId: number): { suggestions: RuleProposal[] };
  away(accountId: number): AwaySettings;
  setAway(accountId: number, settings: AwayChoice): AwaySettings;
  /** Muting also files the conversation Done. */
  setMuted(accountId: number, threadId: string, on: boolean): { muted: boolean };
  isMuted(accountId: number, threadId: string): boolean;
}

const forwarding = record({ enabled: Boolean, to: text });
const asIs: Shape<unknown> = (value) => value;

export const newMailOperations: ShapesOf<NewMailOperations> = {
  rules: [],
  setRules: [asIs],
  suggestions: [number],
  away: [number],
  setAway: [
    number,
    record({
      enabled: Boolean,
      message: text,
      from: text,
      to: text,
      forwarding: (value) => (typeof value === 'object' && value !== null ? forwarding(value) : null),
    }),
  ],
  setMuted: [number, text, exactlyTrue],
  isMuted: [number, text],
};
