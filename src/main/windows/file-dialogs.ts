import { dialog } from '../../shell/index.ts';
import { frame } from '../frame.ts';

type OpenOptions = Parameters<typeof dialog.showOpenDialog>[0];

/** What the person picked; nothing when they thought better of it. Over the main window, whichever page asked. */
export async function askForFiles(options: OpenOptions): Promise<string[]> {
  const { mainWindow } = frame;
  const { canceled, filePaths } =
    mainWindow && !mainWindow.isDestroyed()
      ? await dialog.showOpenDialog(mainWindow, options)
      : await dialog.showOpenDialog(options);
  return canceled ? [] : filePaths;
}

type SaveOptions = Parameters<typeof dialog.showSaveDialog>[0];

/** The place the person picked for one file, or null. */
export async function askWhereToSave(options: Omit<SaveOptions, 'properties'>): Promise<string | null> {
  const { mainWindow } = frame;
  const asked: SaveOptions = { ...options, properties: ['createDirectory', 'showOverwriteConfirmation'] };
  const { canceled, filePath } =
    mainWindow && !mainWindow.isDestroyed()
      ? await dialog.showSaveDialog(mainWindow, asked)
      : await dialog.showSaveDialog(asked);
  return canceled ? null : filePath || null;
}
