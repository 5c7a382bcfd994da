import { call } from '../../kit/call.ts';
import { VtrEditor, writeBody } from './rich-text.ts';
import type { Writing } from './state.ts';

/** RFC 3676 section 4.3: the blank after the hyphens belongs to the line. */
export const signOffBlock = (signOff: string): string => `-- \n${signOff.trimEnd()}`;

/** Asked every time: Settings can have changed it while the composer is open. */
export async function signOffFor(account: number, aliasId: number | null): Promise<string> {
  const answer = await call(vtr.aliasSignature(account, aliasId)).catch(() => null);
  return answer?.signature ?? '';
}

/** What stands below the words of a new message, and of an answer. */
export const withSignOff = (text: string, signOff: string): string =>
  signOff ? `${text.trimEnd()}\n\n${signOffBlock(signOff)}\n` : text;

/**
 * Puts another sign-off in the place of the old one. Never into a body that a person has written in: it would have to be
 * written anew, without their formatting. Answers whether the right one stands there.
 */
export function swapSignOff(of: Writing, signOff: string): boolean {
  const [before, after] = [of.signOff.trimEnd(), signOff.trimEnd()];
  if (before === after) return true;
  const blocks = before ? [signOffBlock(before), `--\n${before}`] : [];
  const block = blocks.find((each) => of.text.includes(each));
  if (of.bodyTyped || block === undefined) return false;
  of.text = of.text.replace(block, () => after && signOffBlock(after));
  of.signOff = signOff;
  writeBody(VtrEditor.fromPrefill(of.text));
  return true;
}
