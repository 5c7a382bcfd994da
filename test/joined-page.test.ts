import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createContext, runInContext } from 'node:vm';
import { joinPage, refuseForgotten } from '../scripts/page.ts';

const scratch = mkdtempSync(join(tmpdir(), 'joined-page-'));
after(() => rmSync(scratch, { recursive: true }));
writeFileSync(join(scratch, 'main-process.ts'), 'export const secret = 1; export interface Answer { ok: boolean }');

async function joined(sources: Record<string, string>, promised: string[] = []): Promise<string> {
  const folder = mkdtempSync(join(scratch, 'page-'));
  for (const [name, text] of Object.entries(sources)) writeFileSync(join(folder, name), text);
  const outfile = join(folder, 'built/app.js');
  await joinPage({ folder, entry: 'main.ts', outfile, promised });
  return readFileSync(outfile, 'utf8');
}

test('the names of a page can be called and set from outside, whatever module they stand in', async () => {
  const script = await joined(
    {
      'main.ts': `import { folder } from './state.ts';
        import type { Answer } from '../main-process.ts';
        function shown(): string { const text = folder; return text; }`,
      'state.ts': 'export const LIST_MIN = 260; export let folder = "INBOX"; export function text() { return ""; }',
    },
    ['folder', 'shown'],
  );
  const page = createContext();
  runInContext(script, page);
  assert.equal(runInContext('folder = "Sent"; shown()', page), 'Sent');
  assert.match(script, /LIST_MIN = 260/);
});

test('a page whose names or sources are not its own is not built', async () => {
  const cases: [sources: Record<string, string>, refusal: RegExp][] = [
    [
      { 'main.ts': 'import { b } from "./b.ts"; const row = b;', 'b.ts': 'const row = 2; export const b = row;' },
      /"row" \(.*main\.ts:1\) is taken/,
    ],
    [{ 'main.ts': 'const status = "x";' }, /"status" .* member of every window/],
    [{ 'main.ts': 'export const row = 1;' }, /main\.ts exports something/],
    [
      { 'main.ts': 'import { secret } from "../main-process.ts"; secret;' },
      /main-process\.ts is no source of the page/,
    ],
  ];
  for (const [sources, refusal] of cases) await assert.rejects(joined(sources), refusal);
  await assert.rejects(joined({ 'main.ts': 'let row = 1;' }, ['openThread']), /"openThread" is called from outside/);
});

test('a source that no page asks for is missed, unless it holds types alone', () => {
  const folder = mkdtempSync(join(scratch, 'page-'));
  const main = join(folder, 'main.ts');
  const listens = join(folder, 'listens.ts');
  writeFileSync(
    join(folder, 'types.ts'),
    "import type { Answer } from '../main-process.ts'; export type Row = Answer;",
  );
  for (const file of [main, listens]) writeFileSync(file, 'addEventListener("keydown", () => {});');
  assert.throws(() => refuseForgotten(folder, [main]), /import them:\n- \S+listens\.ts$/);
  refuseForgotten(folder, [main, listens]);
});
