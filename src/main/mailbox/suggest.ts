import type { Mailbox } from './index.ts';

export interface AddressSuggestion {
  address: string;
  display: string;
}

export function contacts(_mailbox: Mailbox, _accountId: number, _prefix: string, _limit: number): AddressSuggestion[] {
  throw new Error('not built yet');
}
