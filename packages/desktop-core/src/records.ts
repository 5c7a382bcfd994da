/** An instant in epoch milliseconds. */
export type Ms = number;

/** "YYYY-MM-DDTHH:MM:SS": a wall clock without offset or "Z". */
export type Wall = string;

/** SHA-256 of some bytes, lower-case hex. */
export type Hash = string;

/** Names one stored message. A uid means nothing without its uidvalidity. */
export interface MessageKey {
  accountId: number;
  folder: string;
  uidvalidity: number;
  uid: number;
}
