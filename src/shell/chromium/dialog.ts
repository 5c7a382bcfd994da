import { execFile, spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import type { Dialog, OpenDialogOptions, SaveDialogOptions } from 'electron';
import { focusedWindow, openWindows } from './open-windows.ts';
import { getPath } from './paths.ts';
import { isHeadless, record, takeDialogAnswer } from './testing.ts';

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
    const options = given.length === 2 ? given[1] : given[0];
    const properties = options.properties ?? [];
    const filePaths = await ask(options, {
      save: false,
      folder: properties.includes('openDirectory'),
      several: properties.includes('multiSelections'),
    });
    return { canceled: filePaths.length === 0, filePaths };
  },
  async showSaveDialog(...given: [unknown, SaveDialogOptions] | [SaveDialogOptions]) {
    const options = given.length === 2 ? given[1] : given[0];
    const [filePath = ''] = await ask(options, { save: true, folder: false, several: false });
    return { canceled: filePath === '', filePath };
  },
  /** Waits until the person has read it: what follows is often the end of the program. */
  showErrorBox(title: string, content: string) {
    console.error(`${title}\n${content}`);
    if (isHeadless()) return record({ kind: 'error', title, content });
    const shown = spawnSync('zenity', ['--error', '--no-markup', '--title', title, '--text', content]);
    if (shown.error) spawnSync('kdialog', ['--title', title, '--error', content]);
  },
} satisfies Pick<Dialog, 'showOpenDialog' | 'showSaveDialog' | 'showErrorBox'>;

async function ask(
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
  for (const { program, write } of ASKERS) {
    const answer = await run(program, write(question));
    if (answer) return answer;
  }
  if (!wanted.save && !wanted.folder) return chooseInPage(question);
  throw new Error('Install the package "zenity" to choose where files are saved.');
}

/** The engine's own dialog opens files only, and never tells where one is to be saved. */
async function chooseInPage({ several, filters }: FileQuestion): Promise<string[]> {
  const page = (focusedWindow() ?? openWindows()[0])?.webContents.page;
  if (!page) return [];
  const endings = filters.flatMap(({ extensions }) => extensions);
  const accept = endings.includes('*') ? '' : endings.map((ending) => `.${ending}`).join();
  const code = `new Promise((chosen) => {
    const input = Object.assign(document.createElement('input'), ${JSON.stringify({ type: 'file', multiple: several, accept })});
    input.onchange = input.oncancel = () => chosen([...input.files]);
    input.click();
  })`;
  const { result: files } = await page.send('Runtime.evaluate', {
    expression: code,
    awaitPromise: true,
    userGesture: true,
  });
  const paths: string[] = [];
  for (;;) {
    const next = { objectId: files.objectId, functionDeclaration: 'function () { return this.shift(); }' };
    const { result: file } = await page.send('Runtime.callFunctionOn', next);
    if (!file.objectId) return paths;
    paths.push((await page.send('DOM.getFileInfo', { objectId: file.objectId })).path);
  }
}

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
  const kind = save ? '--getsavefilename' : folder ? '--getexistingdirectory' : '--getopenfilename';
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

const CANCELLED = 1;

/** The chosen paths, none when the person cancelled, and undefined when the program is not installed or broken. */
function run(program: string, args: string[]): Promise<string[] | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, (error, output) => {
      if (!error) return resolve(output.split('\n').filter(Boolean));
      if (error.code !== 'ENOENT' && error.code !== CANCELLED) console.error(`[${program}]`, error.message);
      resolve(error.code === CANCELLED ? [] : undefined);
    });
  });
}
