import type { BrowserWindow } from './window.ts';

/** Windows put themselves here, and take themselves out. */
export const windows = new Set<BrowserWindow>();

export const openWindows = (): BrowserWindow[] => [...windows].filter((window) => !window.record.destroyed);

export const focusedWindow = (): BrowserWindow | undefined => openWindows().find((window) => window.record.focused);
