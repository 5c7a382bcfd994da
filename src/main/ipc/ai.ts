import { secureStorageBackend } from '@veltrane/desktop-core';
import type { AiAnswer, AiOperations } from '../../bridge/operations/ai.ts';
import { safeStorage } from '../../shell/index.ts';
import { connectInBrowser } from '../ai/account.ts';
import { type AiDeps, mailai, WORDS } from '../ai/requests.ts';
import { built } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import type { HandlersOf } from './handlers.ts';

function aiDeps(): AiDeps {
  const store = built('store');
  const tokenOf = (): string | null => store.secrets(secureStorageBackend(safeStorage)).get('attach', 'token');
  return { mailbox: built('mailbox'), store, attachment: store.attachment, tokenOf };
}

/** A fault on this computer is said as the service's own: the person can do as much about it. */
async function worded(answer: Promise<AiAnswer>): Promise<AiAnswer> {
  try {
    return await answer;
  } catch (failure) {
    tagged('ai')(messageOf(failure));
    return { ok: false, why: WORDS.failed };
  }
}

export const aiHandlers: HandlersOf<AiOperations> = {
  capabilities() {
    const { state, capabilities } = built('store').attachment;
    return { attached: state, ...capabilities };
  },
  beginAttach: connectInBrowser,
  detach() {
    const { attachment } = built('store');
    attachment.detach();
    return { attached: attachment.state !== null };
  },
  aiSummarise: (accountId, threadId) => worded(mailai.summarise(accountId, threadId, aiDeps())),
  aiDraft: (accountId, message, instruction) => worded(mailai.draft(accountId, message, instruction, aiDeps())),
  aiToday: (accountIds) => worded(mailai.today(accountIds, aiDeps())),
};
