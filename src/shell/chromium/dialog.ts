/*
 * Asks the person for files and shows errors through the desktop's own programs, with the engine's
 * file chooser as a last resort. Both file dialogs turn their options into a `FileQuestion` in
 * `ask`, which tries `askDesktop` first and `chooseInPage` when no program answered. An empty list
 * of paths means cancelled on the whole way back, while `undefined` means that nobody could be
 * asked. The module holds one question at a time in `isAsking` and `asker`. Headless runs record
 * the question and take a prepared answer instead.
 */
import { spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import type { Dialog, OpenDialogOptions, SaveDialogOptions } from 'electron';
import { Asker } from './asker.ts';
import { focusedWindow, openWindows } from './open-windows.ts';
import { getPath } from './paths.ts';
import { isHeadless, record, takeDialogAnswer } from './testing.ts';
import type { BrowserWindow } from './window.ts';

export interface FileQuestion {
  save: boolean;
  folder: boolean;
  several: boolean;
  title: string | undefined;
  /** A file's whole place, or a folder with its closing slash. */
  start: string;
  filters: { name: string; extensions: string[] }[];
}

/** The desktops' own programs for asking a person for files, in the order in which they are tried. */
const ASKERS = [
  { program: 'zenity', write: zenityArguments },
  { program: 'kdialog', write: kdialogArguments },
];

export const dialog = {
  async showOpenDialog(...given: [unknown, OpenDialogOptions] | [OpenDialogOptions]) {
    // The owner window is optional and comes first, so the number of arguments tells which one
    // holds the options.
    const [owner, options] = given.length === 2 ? given : [undefined, given[0]];
    const properties = options.properties ?? [];
    const filePaths = await ask(owner, options, {
      save: false,
      folder: properties.includes('openDirectory'),
      several: properties.includes('multiSelections'),
    });
    return { canceled: filePaths.length === 0, filePaths };
  },
  async showSaveDialog(...given: [unknown, SaveDialogOptions] | [SaveDialogOptions]) {
    const [owner, options] = given.length === 2 ? given : [undefined, given[0]];
    const [filePath = ''] = await ask(owner, options, { save: true, folder: false, several: false });
    return { canceled: filePath === '', filePath };
  },
  /** Waits until the person has read it: what follows is often the end of the program. */
  showErrorBox(title: string, content: string) {
    console.error(`${title}\n${content}`);
    if (isHeadless()) return record({ kind: 'error', title, content });
    // Without `--no-markup` zenity would read `<` and `&` in the content as markup.
    const shown = spawnSync('zenity', ['--error', '--no-markup', '--title', title, '--text', content]);
    // `error` is set when zenity could not be run. A box that was merely closed does not bring up
    // a second one.
    if (shown.error) spawnSync('kdialog', ['--title', title, '--error', content]);
  },
} satisfies Pick<Dialog, 'showOpenDialog' | 'showSaveDialog' | 'showErrorBox'>;

/** One question at a time: a second one would lie over the first, or under it. */
let isAsking = false;
/**
 * The desktop program now showing. It stays undefined while the page's own chooser is open, hence
 * the `?.` wherever it is called forward.
 */
let asker: Asker | undefined;

async function ask(
  owner: unknown,
  options: OpenDialogOptions | SaveDialogOptions,
  wanted: Pick<FileQuestion, 'save' | 'folder' | 'several'>,
): Promise<string[]> {
  if (isHeadless()) {
    record({ ...options, kind: 'dialog', save: wanted.save });
    const answer = takeDialogAnswer();
    if (answer === 'cancel') return [];
    return 'filePaths' in answer ? answer.filePaths : [answer.filePath];
  }
  const documents = getPath('documents');
  const question: FileQuestion = {
    ...wanted,
    title: options.title,
    start: options.defaultPath ? resolve(documents, options.defaultPath) : `${documents}/`,
    filters: options.filters ?? [],
  };
  // The second caller gets an empty list, the same as a cancelled dialog, and the first question
  // stays open.
  if (isAsking) {
    asker?.comeForward();
    return [];
  }
  isAsking = true;
  // The owner counts only if it is one of the open windows. Otherwise the focused window is taken,
  // then the first open one, and there may be none at all.
  const window = openWindows().find((each) => each === owner) ?? focusedWindow() ?? openWindows()[0];
  try {
    // `??` passes on only `undefined`: a cancelled dialog gives an empty list and must not open a
    // second chooser in the page.
    return (await askDesktop(question, window)) ?? (await chooseInPage(question, window));
  } finally {
    isAsking = false;
  }
}

/** Undefined when the desktop has no such program. */
async function askDesktop(question: FileQuestion, window: BrowserWindow | undefined): Promise<string[] | undefined> {
  const page = window?.webContents.page;
  // The page is covered while the program asks, and a press on the cover brings the dialog back to
  // the front.
  page?.hear('cover-pressed', () => asker?.comeForward());
  page?.push('cover');
  try {
    for (const { program, write } of ASKERS) {
      asker = new Asker(program, write(question), window);
      const answer = await asker.answer;
      // An empty list is truthy, so cancelling in zenity ends the loop and kdialog is not started.
      if (answer) return answer;
    }
    return undefined;
  } finally {
    // Runs after an answer, a cancel or a failure alike, or the page would stay covered.
    asker = undefined;
    page?.push('uncover');
  }
}

/** The engine's own dialog opens files only, and never tells where one is to be saved. */
async function chooseInPage(
  { save, folder, several, filters }: FileQuestion,
  window: BrowserWindow | undefined,
): Promise<string[]> {
  if (save || folder) throw new Error('Install the package "zenity" to choose where files are saved.');
  const page = window?.webContents.page;
  if (!page) return [];
  const endings = filters.flatMap(({ extensions }) => extensions);
  // One `*` among the filters lifts the restriction altogether. Otherwise `eml` and `png` become
  // `.eml,.png`.
  const accept = endings.includes('*') ? '' : endings.map((ending) => `.${ending}`).join();
  const code = `new Promise((chosen) => {
    const input = Object.assign(document.createElement('input'), ${JSON.stringify({ type: 'file', multiple: several, accept })});
    input.onchange = input.oncancel = () => chosen([...input.files]);
    input.click();
  })`;
  // Browsers open a file chooser only on a person's action, which `userGesture` stands in for.
  // `awaitPromise` holds the answer back until files are chosen or the chooser is cancelled; the
  // list itself stays in the page and comes back as a handle.
  const { result: files } = await page.send('Runtime.evaluate', {
    expression: code,
    awaitPromise: true,
    userGesture: true,
  });
  const paths: string[] = [];
  for (;;) {
    // Each call takes one file off the list in the page. Two chosen files need three calls: the
    // third shifts an empty list and gets `undefined`, which has no `objectId` and ends the loop.
    const next = { objectId: files.objectId, functionDeclaration: 'function () { return this.shift(); }' };
    const { result: file } = await page.send('Runtime.callFunctionOn', next);
    if (!file.objectId) return paths;
    // A script in the page cannot see where a file lies on the disk, but the engine tells it for
    // the handle.
    paths.push((await page.send('DOM.getFileInfo', { objectId: file.objectId })).path);
  }
}

/**
 * Each entry is one whole argument, so spaces and quotes need no escaping. Paths are separated by
 * a newline because zenity's usual `|` is more likely to occur in a file name.
 */
export function zenityArguments({ save, folder, several, title, start, filters }: FileQuestion): string[] {
  return [
    '--file-selection',
    '--separator=\n',
    ...(save ? ['--save', '--confirm-overwrite'] : []),
    ...(folder ? ['--directory'] : []),
    ...(several ? ['--multiple'] : []),
    ...(title ? [`--title=${title}`] : []),
    `--filename=${start}`,
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${patterns(extensions)}`),
  ];
}

export function kdialogArguments({ save, folder, several, title, start, filters }: FileQuestion): string[] {
  // `save` wins over `folder`, and opening files is what remains when neither is set.
  const kind = save ? '--getsavefilename' : folder ? '--getexistingdirectory' : '--getopenfilename';
  // Kdialog takes all filters as a single last argument, one to a line, such as `Mail (*.eml
  // *.EML)`. It is left out for folders and when there are no filters.
  const shown = filters.map(({ name, extensions }) => `${name} (${patterns(extensions)})`);
  return [
    ...(title ? ['--title', title] : []),
    ...(several ? ['--multiple', '--separate-output'] : []),
    ...[kind, start],
    ...(folder || shown.length === 0 ? [] : [shown.join('\n')]),
  ];
}

/** In either case: cameras and old programs write endings in capitals. The first becomes the ending of a new file. */
const patterns = (extensions: string[]): string =>
  extensions.flatMap((ending) => (ending === '*' ? ['*'] : [`*.${ending}`, `*.${ending.toUpperCase()}`])).join(' ');
