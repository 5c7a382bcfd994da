import type { ParsedInvite, ParsedWhen } from './read.ts';

export function inviteWhen(invite: ParsedInvite): string {
  throw new Error('inviteWhen: not built yet');
}

export function describeRecurrence(rrule: string | null, start?: ParsedWhen): string | null {
  throw new Error('describeRecurrence: not built yet');
}
