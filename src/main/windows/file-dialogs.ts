import { BrowserWindow, dialog } from '../../shell/index.ts';
import { frame } from '../frame.ts';

type OpenOptions = Parameters<typeof dialog.showOpenDialog>[0];

/** What the person picked; nothing when they thought better of it. */
export async function askForFiles(options: OpenOptions): Promise<string[]> {
  const asking = askingWindow();
  const { canceled, filePaths } = asking
    ? await dialog.showOpenDialog(asking, options)
    : await dialog.showOpenDialog(options);
  return canceled ? [] : filePaths;
}

type SaveOptions = Parameters<typeof dialog.showSaveDialog>[0];

/** The place the person picked for one file, or null. */
export async function askWhereToSave(options: Omit<SaveOptions, 'properties'>): Promise<string | null> {
  const asking = askingWindow();
  const asked: SaveOptions = { ...options, properties: ['createDirectory', 'showOverwriteConfirmation'] };
  const { canceled, filePath } = asking
    ? await dialog.showSaveDialog(asking, asked)
    : await dialog.showSaveDialog(asked);
  return canceled ? null : filePath || null;
}

/** The one whose button was pressed: it has the focus. */
function askingWindow(): BrowserWindow | null {
  const { mainWindow } = frame;
  return BrowserWindow.getFocusedWindow() ?? (mainWindow?.isDestroyed() ? null : mainWindow);
}
