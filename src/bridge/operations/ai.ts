import { type MessageRef, messageRef, number, type Shape, type ShapesOf, text, textUpTo } from './shapes.ts';

/** What the connected AI account unlocks. `ai` is the one gate of every AI feature. */
export interface Capabilities {
  attached: { kind: 'tandrel' | 'brask'; serverUrl: string } | null;
  mail: true;
  ai: boolean;
}

export type AiAnswer =
  | {
      ok: true;
      text: string;
      /** How many names and addresses were hidden from the service. */
      hidden: number;
      /** Which model wrote it, and whose it is, when the service says. */
      model?: string;
      provider?: string;
    }
  | {
      ok: false;
      /** One sentence for the person. */
      why: string;
      /** Connecting an account is the way on. */
      connect?: true;
      /** The service's own refusal, as its HTTP status. */
      status?: number;
    };

export interface AiOperations {
  capabilities(): Capabilities;
  /** Opens the page of "tandrel" or "brask" in the browser. How it ended is heard by `onAttached`. */
  beginAttach(product: string): { opened: true; product: string };
  /** Answers whether an account is still connected. */
  detach(): { attached: boolean };

  aiSummarise(accountId: number, threadId: string): AiAnswer;
  /** Words for a reply. Nothing is sent. */
  aiDraft(accountId: number, message: MessageRef, instruction?: string): AiAnswer;
  /** What waits for the person in these mailboxes. */
  aiToday(accountIds: number[]): AiAnswer;
}

const MOST_MAILBOXES = 20;

const mailboxIds: Shape<number[]> = (value) =>
  [value ?? []].flat().map(Number).filter(Number.isInteger).slice(0, MOST_MAILBOXES);

export const aiOperations: ShapesOf<AiOperations> = {
  capabilities: [],
  beginAttach: [text],
  detach: [],
  aiSummarise: [number, text],
  aiDraft: [number, messageRef, textUpTo(4_000)],
  aiToday: [mailboxIds],
};
