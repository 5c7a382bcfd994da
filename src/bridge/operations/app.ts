import { type ShapesOf, text, textUpTo } from './shapes.ts';

export interface UpdateStatus {
  currentVersion: string;
  platform: 'win32' | 'linux' | null;
  enabled: boolean;
  /** When the last check ended, in epoch milliseconds. */
  at: number | null;
  state:
    | 'never-checked'
    | 'disabled'
    | 'update-available'
    | 'up-to-date'
    | 'refused'
    | 'none-published'
    | 'check-failed';
  detail: string | null;
  /** The verified version that can be installed. */
  found: string | null;
}

export interface AboutInfo {
  name: string;
  version: string;
  shellVersion: string;
  engineVersion: string;
  runtimeVersion: string;
  platform: string;
  storePath: string;
  update: UpdateStatus & { justUpdated: boolean; auto: boolean };
}

export interface KeptReport {
  id: string;
  at: number;
  where: string;
  fatal: boolean;
  message: string;
}

export interface AppOperations {
  about(): AboutInfo;
  /** The crash reports kept on this computer. They are sent nowhere. */
  pendingReports(): KeptReport[];
  /** True only when the kept reports are really gone. */
  discardReports(): boolean;
  /** Hands the address to the person's own browser or mail program. */
  openLink(address: string): { opened: boolean };
  copyText(text: string): { copied: true };
}

export const appOperations: ShapesOf<AppOperations> = {
  about: [],
  pendingReports: [],
  discardReports: [],
  openLink: [text],
  copyText: [textUpTo(200_000)],
};
