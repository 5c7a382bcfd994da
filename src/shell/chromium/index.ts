// Everything the program may ask of the desktop, given by an installed Chromium and the desktop's own services.
export { app, onScreenLost } from './app.ts';
export { clipboard, nativeImage, nativeTheme, powerMonitor, screen, shell } from './desktop.ts';
export { dialog } from './dialog.ts';
export { startEngine as startScreen } from './engine.ts';
export { ipcMain } from './ipc.ts';
export { Menu } from './menu.ts';
export { Notification } from './notify.ts';
export { safeStorage } from './secrets.ts';
export { protocol, session } from './session.ts';
export { testing } from './testing.ts';
export { Tray } from './tray.ts';
export { WebContentsView } from './view.ts';
export { BrowserWindow } from './window.ts';
