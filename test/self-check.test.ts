/*
 * Runs the program as a child process in its self-checking modes and judges it by what it prints
 * and by its exit code. Before the tests, a local HTTP server starts and the build script is given
 * its address, so that the built copy takes that server for the maker's website. The first two
 * tests depend on that build, while the other two start the sources directly. The server notes
 * each request in a list, which must still be empty after the check of the window.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, globSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import test, { after, before } from 'node:test';
import { newComputer } from './support/program.ts';

const ROOT = resolve(import.meta.dirname, '..');
const PICTURES = join(ROOT, 'pictures/check');
const BUILT = 'build/check/main/entry.js';

/** The maker's website, as the copy that is checked here knows it. It has nothing for anybody. */
const asked: string[] = [];
const website = createServer((request, response) => {
  asked.push(`${request.method} ${request.url}`);
  response.writeHead(404).end();
});

before(async () => {
  await once(website.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(website.address() as AddressInfo).port}`;
  const { code, output } = await node(process.env, 'scripts/build.ts', '--check', address);
  assert.equal(code, 0, output);
});
after(() => website.close());

test('the engine check holds', async () => {
  using computer = newComputer();
  assertAllGood(await node(computer.environment, BUILT, '--smoke'));
});

test('the check of the real window holds, and the run asks nothing of the maker', async () => {
  using computer = newComputer();
  const run = await node(computer.environment, BUILT, '--ui-smoke');
  // Old pictures go first, and the new ones are copied before the run is judged, so that a failed
  // run still leaves its pictures to look at.
  rmSync(PICTURES, { recursive: true, force: true });
  for (const folder of globSync(join(computer.environment.TMPDIR ?? '', 'vtr-ui-smoke-*'))) {
    cpSync(folder, PICTURES, { recursive: true });
  }
  assertAllGood(run);
  assert.deepEqual(asked, []);
  const pictures = globSync('*.png', { cwd: PICTURES }).map((name) => readFileSync(join(PICTURES, name), 'base64'));
  // A set keeps equal strings once: three pictures of which two are alike give 2 against 3, and
  // the test fails.
  assert.equal(new Set(pictures).size, pictures.length, 'each picture shows something of its own');
});

test("the website's picture can be taken", async () => {
  using computer = newComputer();
  const { code, output } = await node(computer.environment, ...['src/main/entry.ts', '--site-shots', 'pictures/site']);
  assert.match(output, /^ok {4}.*mail\.png {2}1280x800$/m);
  assert.equal(code, 0);
});

test('a check that does not hold is counted and ends the run with 1', async () => {
  using computer = newComputer();
  const { code, output } = await node(
    computer.environment,
    ...['--import', './test/support/spoiled-store.ts', 'src/main/entry.ts', '--smoke'],
  );
  assert.match(output, /^FAIL {2}blob round-trips$/m);
  assert.match(output, /\n\n1 FAILED\n$/);
  assert.equal(code, 1);
});

interface Run {
  code: number;
  output: string;
}

/**
 * Resolves for a failed run too, since the tests judge the code themselves. A child ended by a
 * signal has no exit code and gets -1. What stands on stderr is returned only when stdout is
 * empty.
 */
function node(env: NodeJS.ProcessEnv, ...args: string[]): Promise<Run> {
  return new Promise((done) => {
    const child = execFile(process.execPath, args, { cwd: ROOT, env }, (_failure, stdout, stderr) =>
      done({ code: child.exitCode ?? -1, output: stdout || stderr }),
    );
  });
}

function assertAllGood({ code, output }: Run): void {
  // Each with the stack of what was thrown.
  assert.deepEqual(output.match(/^FAIL.*(?:\n {4}at .*)*/gm) ?? [], []);
  assert.ok(output.endsWith('\n\nall good\n'));
  assert.equal(code, 0);
}
