import type { ReplyEnvelope } from '../../bridge/operations/index.ts';

/** The main process refused. Its message is a sentence for a person. */
export class Refusal extends Error {
  readonly code: string;
  readonly detail: unknown;

  constructor(answer: { message?: string; code?: string; detail?: unknown } | null | undefined) {
    super(answer?.message || 'Something went wrong.');
    this.code = answer?.code || 'ERROR';
    this.detail = answer?.detail;
  }
}

/** Waits for a request and unwraps its answer. Not for those that answer bare. */
export async function call<Data>(request: Promise<ReplyEnvelope<Data>>): Promise<Data> {
  const answer = await request;
  if (answer?.ok === true) return answer.data;
  throw new Refusal(answer);
}

export const codeOf = (failure: unknown): string => (failure instanceof Refusal ? failure.code : 'ERROR');

export const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure));

/** "ENOENT: no such file or directory", or what the store's own engine says. */
const isForProgrammers = ({ code, message }: Refusal): boolean =>
  message.startsWith(`${code}:`) || code.startsWith('SQLITE_');

/** The main process's own sentence, or another where it gave none. */
export const why = (failure: unknown, otherwise: string): string =>
  failure instanceof Refusal && !isForProgrammers(failure) ? messageOf(failure) : otherwise;
