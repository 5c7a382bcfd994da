/*
 * Checks in the running program that drafts outlive a reload, a restart and the end of a Windows
 * session, and that attachments show the page a name and a size but no path. Code given to `page`
 * is evaluated in the window, while `run` reaches the program's own objects, such as the store and
 * the draft service. One computer is shared by several programs in turn, which is how saved drafts
 * carry over from one to the next.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Computer, newComputer, Program, until } from './support/program.ts';

/**
 * beginDraft has to come first, since saveDraft takes the token it hands out.
 */
const composer = (subject: string): string => `(async () => {
  const { data } = await vtr.beginDraft(1, {});
  return (await vtr.saveDraft(1, { subject: ${JSON.stringify(subject)}, path: '/etc' }, data.token)).data;
})()`;

/** The page asks once as it starts. */
const offered = async (program: Program): Promise<string[]> => {
  // Waits for the recovery panel to show, so it suits only starts where something is offered; with
  // nothing to offer the panel would not appear.
  await until(() => program.page("!$('recovery').hidden"));
  return program.page('recovered.map(({ subject }) => subject)');
};

async function start(computer: Computer): Promise<Program> {
  const program = await new Program(computer).loaded();
  await program.run(({ frame }) => {
    // OR IGNORE because a later start on the same computer finds account 1 already there.
    frame.store?.db.exec("INSERT OR IGNORE INTO accounts (id, email) VALUES (1, 'ann@example.org')");
  });
  return program;
}

test('what was being typed is there again after a reload, and after the program was killed', async () => {
  using computer = newComputer();
  // The block ends this program while the computer, declared outside it, keeps its data for the
  // next start.
  {
    await using program = await start(computer);
    assert.partialDeepStrictEqual(await program.page(composer('before the reload')), { bound: true });
    await program.run(({ frame }) => frame.mainWindow?.webContents.reload());
    assert.deepEqual(await offered(program), ['before the reload']);

    await program.page(composer('before the crash'));
    await until(() => program.run(({ frame }) => frame.store?.draftCounts({ accountId: 1 }).open === 2));
  }
  // Each draft is offered on two starts of the page. The older one used its first on the reload,
  // so it drops out one start sooner.
  for (const expected of [['before the crash', 'before the reload'], ['before the crash']]) {
    await using program = await start(computer);
    assert.deepEqual(await offered(program), expected);
  }
  await using program = await start(computer);
  assert.deepEqual(await program.page('refreshRecovery().then(() => recovered)'), []);
  // No longer being offered is not being discarded: both drafts are still open in the store.
  assert.partialDeepStrictEqual(await program.page('vtr.draftCounts(1)'), { data: { open: 2 } });

  // Windows ends the program without letting it quit.
  await program.page(composer('typing'));
  // The pending text is changed behind the page's back, and the list is read in the same turn as
  // the event. It can only say "typing on" if the handler writes before it returns.
  const written = await program.run(({ frame }) => {
    const { drafts, mainWindow } = frame;
    if (drafts?.composer?.pending) drafts.composer.pending.subject = 'typing on';
    mainWindow?.emit('session-end');
    return drafts?.list({ accountId: 1 })[0]?.subject;
  });
  assert.equal(written, 'typing on');
});

test('files reach a composer from the dialog, a drop and the clipboard, and no page sees a path', async () => {
  using computer = newComputer();
  await using program = await start(computer);
  const file = join(computer.data, 'report.txt');
  writeFileSync(file, 'four');
  await program.run(({ shell }, path) => shell.testing?.answerDialog({ filePaths: [path] }), file);
  // Only the random-looking part, the id, is taken off. Whatever else a chip carries stays in the
  // comparison, so a path among its fields would fail it.
  const chips = (call: string) => program.page(`${call}.then(({ data }) => data.files.map(({ id, ...chip }) => chip))`);

  assert.deepEqual(await chips('vtr.pickAttachments()'), [{ name: 'report.txt', size: 4 }]);
  // The first has bytes but no name and becomes "pasted"; the second has a name but no bytes, and
  // loses its folder part.
  const pasted = '[{ bytes: new Uint8Array(3) }, { filename: "../a.png", mime: "image/png" }]';
  assert.deepEqual(await chips(`vtr.attachPasted(${pasted})`), [
    { name: 'pasted', size: 3 },
    { name: 'a.png', size: 0 },
  ]);

  await program.page(`document.body.append(Object.assign(document.createElement('input'), { type: 'file' }))`);
  // Page script cannot fill a file input from a path, so the debugger does it. The resulting File
  // has a real file on disk behind it.
  await program.run(async ({ frame }, path) => {
    const engine = frame.mainWindow?.webContents.debugger;
    if (!engine) throw new Error('There is no window.');
    const { result } = await engine.sendCommand('Runtime.evaluate', {
      expression: 'document.querySelector("input[type=file]")',
    });
    await engine.sendCommand('DOM.setFileInputFiles', { files: [path], objectId: result.objectId });
  }, file);
  // The File made up in script has no place on disk and is left out. A bare path string, tried
  // next, attaches nothing either.
  const dropped = '[new File(["made up"], "web.png"), ...document.querySelector("input[type=file]").files]';
  assert.deepEqual(await chips(`vtr.attachDropped(${dropped})`), [{ name: 'report.txt', size: 4 }]);
  assert.deepEqual(await chips(`vtr.attachDropped([${JSON.stringify(file)}])`), []);

  // Four files over all the calls: 4 + 3 + 0 + 4 = 11 bytes. An empty list counts none of them.
  assert.partialDeepStrictEqual(await program.page('vtr.attachmentRoom()'), { data: { files: 4, bytes: 11 } });
  assert.partialDeepStrictEqual(await program.page('vtr.attachmentRoom([])'), { data: { files: 0, over: false } });
});
