/*
 * Sets up a throwaway home folder and serves a test's pages from memory, then clears both engine
 * and folder away when the tests end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { stopEngine } from './engine.ts';
import { setPath } from './paths.ts';
import { protocol } from './session.ts';

/** For tests: a folder that stands for the whole computer, and pages at `testpage://bed/`. */
export function openTestbed(pages: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'shell-'));
  for (const name of ['HOME', 'XDG_CONFIG_HOME', 'XDG_CACHE_HOME', 'TMPDIR']) process.env[name] = folder;
  setPath('userData', folder);
  after(async () => {
    // The engine goes first, as it may still be using files in the folder.
    await stopEngine();
    rmSync(folder, { recursive: true, maxRetries: 5 });
  });
  protocol.registerSchemesAsPrivileged([{ scheme: 'testpage' }]);
  protocol.handle('testpage', ({ url }) => {
    const name = new URL(url).pathname.slice(1);
    const type = name.endsWith('.js') ? 'text/javascript' : 'text/html';
    const headers = { 'content-type': type, 'content-security-policy': "default-src 'none'; script-src 'self'" };
    // Asks for the key, not the text, so an empty page still answers 200.
    return new Response(pages[name] ?? '', { status: name in pages ? 200 : 404, headers });
  });
  return folder;
}
