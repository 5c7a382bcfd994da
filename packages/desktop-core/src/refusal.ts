/** A failure with a stable code and one sentence that can be shown to a person as it stands. */
export class Refusal extends Error {
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** By which callers tell failures apart; null for one without a code. */
export function codeOf(failure: unknown): string | null {
  const { code }: { code?: unknown } = Object(failure);
  return code ? String(code) : null;
}

export const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure));
