import { number, type ShapesOf, text } from './shapes.ts';

export interface MailboxOperations {
  /** How often mail is fetched, in minutes, and the paces offered. 0 is "only when asked". */
  checkMinutes(): { minutes: number; choices: number[] };
  setCheckMinutes(minutes: number): { minutes: number };
  /** A preference of the whole program. Null when it was never set. */
  pref(name: string): { value: string | null };
  setPref(name: string, value: string): { name: string; value: string };
}

export const mailboxOperations: ShapesOf<MailboxOperations> = {
  checkMinutes: [],
  setCheckMinutes: [number],
  pref: [text],
  setPref: [text, text],
};
