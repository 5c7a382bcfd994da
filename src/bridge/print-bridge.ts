// Runs before the Print window's page, in a scope that the page cannot reach. The page asks about its own window's
// pages and nothing else. Sandboxed: the bundle may require 'electron' and nothing else.
import { contextBridge, ipcRenderer } from 'electron';
import { PRESS, printWindowChannel, printWindowOperations } from './operations/print-window.ts';
import { shaped } from './operations/shapes.ts';

const asked = Object.entries(printWindowOperations).map(([name, shapes]) => [
  name,
  (...given: unknown[]) => ipcRenderer.invoke(printWindowChannel(name), ...shaped(shapes, given)),
]);

contextBridge.exposeInMainWorld('printPreview', {
  ...Object.fromEntries(asked),
  onPress(callback: () => void) {
    ipcRenderer.on(PRESS, () => callback());
  },
});
