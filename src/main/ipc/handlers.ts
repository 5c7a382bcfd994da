import { codeOf, explainFileFault, type Refusal } from '@veltrane/desktop-core';
import type { ReplyEnvelope } from '../../bridge/operations/index.ts';
import type { IpcMainInvokeEvent, WebContents } from '../../shell/index.ts';
import { messageOf, tagged } from '../log.ts';
import { storePath } from '../places.ts';

/** One handler for each operation of a family. It gets the arguments as their shapes made them, then the asking page. */
export type HandlersOf<Family> = {
  [Name in keyof Family]: Family[Name] extends (...given: infer Given) => infer Answer
    ? (...given: [...Required<Given>, asker: WebContents]) => Answer | Promise<Answer>
    : never;
};

type Handler = (event: IpcMainInvokeEvent, ...sent: unknown[]) => unknown;

/** Answers every failure in the envelope. Nothing else of an error crosses: no stack, no cause, no other property. */
export const safely =
  (handler: Handler) =>
  async (event: IpcMainInvokeEvent, ...sent: unknown[]): Promise<ReplyEnvelope<unknown>> => {
    try {
      return { ok: true, data: await handler(event, ...sent) };
    } catch (failure) {
      return refused(failure);
    }
  };

/** What a person is told of a full, damaged or failing disk; null for any other failure. */
export function fileFault(failure: unknown): Refusal | null {
  const fault = explainFileFault(failure, storePath());
  if (fault) tagged('files')(messageOf(failure));
  return fault;
}

function refused(failure: unknown): ReplyEnvelope<never> {
  const fault = fileFault(failure);
  const { detail, message }: { detail?: unknown; message?: unknown } = Object(fault ?? failure);
  return {
    ok: false,
    code: codeOf(fault ?? failure) ?? 'ERROR',
    message: message ? String(message) : 'Something went wrong.',
    ...(detail === undefined || detail === null ? {} : { detail }),
  };
}
