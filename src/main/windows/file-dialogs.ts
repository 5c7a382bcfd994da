import { dialog } from '../../shell/index.ts';
import { frame } from '../frame.ts';

type OpenOptions = Parameters<typeof dialog.showOpenDialog>[0];

/** Over the main window, also when a message window's page asked. */
export function askForFiles(options: OpenOptions): ReturnType<typeof dialog.showOpenDialog> {
  const { mainWindow } = frame;
  return mainWindow && !mainWindow.isDestroyed()
    ? dialog.showOpenDialog(mainWindow, options)
    : dialog.showOpenDialog(options);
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
