import { cpSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { build } from 'esbuild';
import { joinPage, refuseForgotten } from './page.ts';

// Builds what cannot run as it stands: the pages and the bridge. With --electron also the main process, since Electron
// reads no TypeScript. With --check and an address also the main process, which then takes that for the maker's website.

const ROOT = resolve(import.meta.dirname, '..');
const SOURCES = join(ROOT, 'src');
const PAGES = join(SOURCES, 'renderer');
const INPAGE = join(SOURCES, 'shell/chromium/inpage');

/** What the main process, and checks of the running program, call and set on the mail page. */
const PROMISED = `
  $ accountId accounts state folder localView items
  VTR_ADDRESSES VTR_BRIEF VTR_ICONS
  acctOf call googleKeepsMail microsoftProvider rejectedPassword refusedSaid nothingWrong paintOlder paintSyncStatus promptFor
  said sayShort unified wentWrong lastWords
  closeComposer composerAccount openComposer openThread paintAccounts paintMailboxAlert paintRail refreshFolders
  refreshList refreshOutbox refreshRecovery replyTo switchAccount syncNow
  closeSettings openSettings showPane refreshRules openKeySheet KEY_SHEET LIST_MIN installUpdate offerUpdate updateLaterFor
  VtrCalendar VtrContacts VtrEditor VtrMail vtrComposerAlias vtrComposerText vtrDraftRow vtrOpenRef vtrReplyTo vtrSayGrips vtrUndoState
  AI_COMPANIES AI_REPORT_SUBJECT AI_REPORT_TO SUMMARISE_FROM VtrAi
`
  .trim()
  .split(/\s+/);

const EDITOR_LIBRARY = ['model', 'state', 'view', 'history', 'commands', 'schema-list', 'keymap', 'transform'];

/** A script of its own, which keeps its names to itself, and beside it the licences under which it may be passed on. */
async function buildEditorLibrary(folder: string): Promise<void> {
  const { metafile } = await build({
    stdin: {
      contents: EDITOR_LIBRARY.map((part) => `export * from 'prosemirror-${part}';`).join('\n'),
      resolveDir: ROOT,
    },
    absWorkingDir: ROOT,
    outfile: join(folder, 'prosemirror.js'),
    bundle: true,
    minify: true,
    format: 'iife',
    globalName: 'ProseMirror',
    target: 'chrome140',
    metafile: true,
    logLevel: 'warning',
  });
  const packages = Object.keys(metafile.inputs).flatMap((file) => /^node_modules\/[^/]+/.exec(file) ?? []);
  const licences = new Set(packages.map((each) => readFileSync(join(ROOT, each, 'LICENSE'), 'utf8')));
  writeFileSync(join(folder, 'prosemirror-LICENSE.txt'), [...licences].join('\n'));
}

async function buildPages(folder: string): Promise<void> {
  refuseForgotten(PAGES, [
    ...(await joinPage({ folder: PAGES, entry: 'main.ts', outfile: join(folder, 'app.js'), promised: PROMISED })),
    ...(await joinPage({ folder: PAGES, entry: 'printbar.ts', outfile: join(folder, 'printbar.js'), promised: [] })),
  ]);
  await buildEditorLibrary(folder);
  await build({
    entryPoints: ['app.css', 'printbar.css'].map((name) => join(PAGES, 'styles', name)),
    outdir: folder,
    bundle: true,
    external: ['./fonts/*'],
    logLevel: 'warning',
  });
  cpSync(join(PAGES, 'fonts'), join(folder, 'fonts'), { recursive: true });
  writeFileSync(join(folder, 'index.html'), wholePage('index.html'));
  cpSync(join(PAGES, 'printpreview.html'), join(folder, 'printpreview.html'));
  cpSync(join(SOURCES, 'assets/app-256.png'), join(folder, 'mark.png'));
}

/** The page with its parts in their places: `<!-- part: rail -->` stands for parts/rail.html. */
const wholePage = (file: string): string =>
  readFileSync(join(PAGES, file), 'utf8').replace(/<!-- part: ([\w-]+) -->/g, (_place, part) =>
    wholePage(`parts/${part}.html`),
  );

/** Files that require nothing but 'electron': a sandboxed script can load no modules. */
const buildBridges = (folder: string) =>
  build({
    entryPoints: ['bridge.ts', 'print-bridge.ts'].map((name) => join(SOURCES, 'bridge', name)),
    outdir: folder,
    outExtension: { '.js': '.cjs' },
    bundle: true,
    format: 'cjs',
    target: 'chrome140',
    external: ['electron'],
  });

/** `website` takes the place of the maker's own, for a copy that is only checked. */
async function buildMain(folder: string, website: string | undefined): Promise<void> {
  const read = (file: string) => JSON.parse(readFileSync(join(ROOT, file), 'utf8'));
  const { name, productName, version, dependencies } = read('package.json');
  await build({
    entryPoints: {
      entry: join(SOURCES, 'main/entry.ts'),
      // What is loaded by name: threads that read long messages, the store's own, check runs, and what the stand-in puts into pages.
      'body-thread': join(SOURCES, 'sync/body-thread.ts'),
      'invitation-thread': join(SOURCES, 'main/mailbox/invitation-thread.ts'),
      'opening-thread': join(SOURCES, 'main/mailbox/opening-thread.ts'),
      'store-thread': join(ROOT, 'packages/desktop-core/src/store/store-thread.ts'),
      'check/index': join(SOURCES, 'main/check/index.ts'),
      ...Object.fromEntries(
        readdirSync(INPAGE)
          .filter((name) => name.endsWith('.ts'))
          .map((name) => [`inpage/${basename(name, '.ts')}`, join(INPAGE, name)]),
      ),
    },
    outdir: join(folder, 'main'),
    bundle: true,
    splitting: true,
    define: website === undefined ? {} : { MAKERS_WEBSITE: JSON.stringify(website) },
    format: 'esm',
    platform: 'node',
    target: 'node24',
    // The library's sources go in. Packages stay where they are installed: some bring compiled parts.
    external: Object.keys({ ...dependencies, ...read('packages/desktop-core/package.json').dependencies }),
  });
  cpSync(join(SOURCES, 'assets'), join(folder, 'assets'), { recursive: true });
  const googleClient = join(SOURCES, 'main/google-client.json');
  if (existsSync(googleClient)) cpSync(googleClient, join(folder, 'main/google-client.json'));
  const manifest = { name, productName, version, type: 'module', main: 'main/entry.js' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest));
}

const { electron = false, check: website } = parseArgs({
  options: { electron: { type: 'boolean' }, check: { type: 'string' } },
}).values;
const target = join(ROOT, website ? 'build/check' : electron ? 'build/electron' : 'build');
const bundled = electron || website !== undefined;
// Shared parts have another name in every build.
if (bundled) rmSync(join(target, 'main'), { recursive: true, force: true });
await buildPages(join(target, 'renderer'));
await buildBridges(join(target, 'main'));
if (bundled) await buildMain(target, website);
