import { Buffer } from 'node:buffer';
import * as page from './legibility-page.js';

interface Desktop {
  nativeTheme: { themeSource: string };
}

/** What is needed of a window. The library does not know the shell's own type. */
interface MeasuredWindow {
  webContents: {
    executeJavaScript(code: string, userGesture?: boolean): Promise<unknown>;
    capturePage(): Promise<{ toPNG(): Uint8Array }>;
  };
}

interface Measured {
  ok: boolean;
  why: string;
}

let desktop: Desktop | null = null;

export function useShell(shell: Desktop): void {
  desktop = shell;
}

/**
 * Measures every visible piece of text of the window in a theme against the background as it is drawn.
 * The caller puts the theme back.
 */
export async function readableIn(
  window: MeasuredWindow,
  onEach: (ok: boolean, why: string) => void,
  theme: 'light' | 'dark',
): Promise<Measured[]> {
  if (!desktop) throw new Error('useShell must be called before readableIn.');
  desktop.nativeTheme.themeSource = theme;
  await runInPage(window, page.settle.name, theme);
  const picture = await window.webContents.capturePage();
  const measured = (await runInPage(
    window,
    page.measureText.name,
    Buffer.from(picture.toPNG()).toString('base64'),
  )) as Measured[];
  for (const { ok, why } of measured) onEach(ok, why);
  return measured;
}

function runInPage(window: MeasuredWindow, name: string, argument: string): Promise<unknown> {
  const functions = Object.values(page).map(String).join('\n');
  return window.webContents.executeJavaScript(
    `(() => { ${functions}\nreturn ${name}(${JSON.stringify(argument)}); })()`,
    true,
  );
}
