import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { dirname, join, resolve, sep } from 'node:path';
import { build, transformSync } from 'esbuild';

/**
 * The sources of a page are modules, and the page loads them as one classic script: its top-level functions and
 * variables can then be called by their own names from outside, as the checks of the running program do. So every such
 * name must be unique across the page.
 */
export interface Page {
  /** The page's sources. It may take values from nowhere else, types from anywhere. */
  folder: string;
  /** Its first module, in that folder. */
  entry: string;
  outfile: string;
  /** Names that are called or set from outside. */
  promised: readonly string[];
}

const ROOT = resolve(import.meta.dirname, '..');
/** The page runs a copy of these functions. For everything else it asks the main process. */
const ADDRESSES = join(ROOT, 'packages/desktop-core/src/addresses.ts');

/**
 * A variable of a classic script is a member of the window. Some members do not keep what is put into them, others are
 * called by whoever means the window's own.
 */
const TAKEN = new Set(
  [
    'closed document history location name navigator status top window event origin parent self frames length',
    'alert blur close confirm fetch find focus moveBy moveTo open print prompt resizeBy resizeTo scroll scrollBy stop',
  ].flatMap((names) => names.split(' ')),
);

/** esbuild writes every declaration of the top level at the beginning of a line, and each in a statement of its own. */
const TOP_LEVEL = /^(?:async )?(?:function\*? |var |let |const |class )([\w$]+)/;

/** Answers the sources that went in. */
export async function joinPage({ folder, entry, outfile, promised }: Page): Promise<string[]> {
  const { outputFiles, metafile } = await build({
    absWorkingDir: ROOT,
    entryPoints: [join(folder, entry)],
    outfile,
    write: false,
    bundle: true,
    format: 'esm',
    target: 'chrome140',
    treeShaking: false,
    sourcemap: 'external',
    metafile: true,
    logLevel: 'warning',
  });
  const text = (ending: string): string => outputFiles.find(({ path }) => path.endsWith(ending))?.text ?? '';
  const script = text('.js');
  const faults = [
    ...strangers(Object.keys(metafile.inputs), resolve(folder)),
    ...misnamed(script, new SourceMap(JSON.parse(text('.js.map'))), promised),
  ];
  if (Object.values(metafile.outputs).some((output) => output.exports.length > 0)) {
    faults.push(`${entry} exports something, which a classic script cannot do.`);
  }
  if (faults.length > 0) throw new Error(`The page ${outfile} cannot be joined:\n- ${faults.join('\n- ')}`);
  mkdirSync(dirname(outfile), { recursive: true });
  writeFileSync(outfile, script);
  return Object.keys(metafile.inputs).map((input) => resolve(ROOT, input));
}

/** A module that only listens is asked for by no other, and a page would do without it in silence. */
export function refuseForgotten(folder: string, joined: readonly string[]): void {
  const forgotten = globSync('**/*.ts', { cwd: folder, exclude: ['**/*.test.ts', '**/*.d.ts'] })
    .map((file) => resolve(folder, file))
    .filter((file) => !joined.includes(file) && holdsCode(file));
  if (forgotten.length > 0) throw new Error(`No page has these sources; import them:\n- ${forgotten.join('\n- ')}`);
}

/** Of types alone nothing is left. */
const holdsCode = (file: string): boolean =>
  transformSync(readFileSync(file, 'utf8'), { loader: 'ts', minify: true }).code.trim() !== '';

const strangers = (inputs: string[], folder: string): string[] =>
  inputs
    .map((input) => resolve(ROOT, input))
    .filter((file) => file !== ADDRESSES && !file.startsWith(folder + sep))
    .map((file) => `${file} is no source of the page: import its types only, with "import type".`);

function misnamed(script: string, map: SourceMap, promised: readonly string[]): string[] {
  const faults: string[] = [];
  const names = new Set<string>();
  for (const [number, line] of script.split('\n').entries()) {
    const { 0: declaration, 1: name } = TOP_LEVEL.exec(line) ?? [''];
    if (!name) continue;
    names.add(name);
    const origin = map.findEntry(number, declaration.length - name.length);
    const where = 'originalSource' in origin ? `${origin.originalSource}:${origin.originalLine + 1}` : '';
    // The map keeps the name that was written only where it had to give way.
    if ('name' in origin && origin.name) faults.push(`"${origin.name}" (${where}) is taken elsewhere on the page.`);
    if (TAKEN.has(name)) faults.push(`"${name}" (${where}) is a member of every window: choose another name.`);
  }
  for (const name of promised)
    if (!names.has(name))
      faults.push(`"${name}" is called from outside and is not there. A module that no other uses is left out.`);
  return faults;
}
