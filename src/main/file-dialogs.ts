import { dialog } from '../shell/index.ts';
import { frame } from './frame.ts';

type OpenOptions = Parameters<typeof dialog.showOpenDialog>[0];

/** Over the main window, also when a message window's page asked. */
export function askForFiles(options: OpenOptions): ReturnType<typeof dialog.showOpenDialog> {
  const { mainWindow } = frame;
  return mainWindow && !mainWindow.isDestroyed()
    ? dialog.showOpenDialog(mainWindow, options)
    : dialog.showOpenDialog(options);
}
