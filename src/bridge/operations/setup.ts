import type { ShapesOf } from './shapes.ts';

/** What a setup file brought back: counts, and mailboxes by their addresses. */
export interface SetupDone {
  settings: number;
  mailboxes: string[];
  /** Not on this computer. Their settings wait in the file. */
  missing: string[];
  aliases: number;
  rules: number;
  /** Left out, because their mailbox is not on this computer. */
  rulesWaiting: number;
  contacts: number;
  calendars: number;
  events: number;
  subscriptions: number;
  /** An automatic reply or forwarding was on in the file and stays off here. */
  keptOff: boolean;
}

/** Without `why`, the person closed the dialog. */
export interface SetupOperations {
  /**
   * Settings, rules, people and calendars in one file: never a password, a token or mail. Too many photographs stay behind.
   * `unreadable` says what else is not in it.
   */
  saveSetup(): { saved: true; hasPhotographs: boolean; unreadable: string } | { saved: false; why?: string };
  /** `said` tells the person what came back. */
  bringSetupBack(): { brought: true; done: SetupDone; said: string } | { brought: false; why?: string };
}

export const setupOperations: ShapesOf<SetupOperations> = { saveSetup: [], bringSetupBack: [] };
