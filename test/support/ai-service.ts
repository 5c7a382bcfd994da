import type { TestContext } from 'node:test';
import { loopbackServer } from '../../packages/desktop-core/src/test-support/loopback-server.ts';
import type { LivePage } from './page.ts';

export interface AiService {
  address: string;
  /** What it was asked, whole. */
  asked: { path: string; body: string }[];
  /** Answers these words once they are there. */
  text: string | Promise<string>;
}

/** The AI account service, on this computer, and the only one that the running program connects to. */
export async function aiService(t: TestContext, live: LivePage): Promise<AiService> {
  const service: AiService = { address: '', asked: [], text: 'Fine.' };
  service.address = await loopbackServer(t, async (request, response) => {
    service.asked.push({ path: request.url ?? '', body: (await request.toArray()).join('') });
    response.end(JSON.stringify({ text: await service.text, model: 'model-5', provider: 'anthropic' }));
  });
  await live.program.run(({ frame, shell }, address) => {
    // A key to seal with, where there is no keyring.
    shell.testing?.begin();
    const { store } = frame;
    if (!store) return;
    const Attachment = store.attachment.constructor as new (...made: unknown[]) => unknown;
    Object.assign(store, { attachment: new Attachment(store, [address]) });
  }, service.address);
  return service;
}
