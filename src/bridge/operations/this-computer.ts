import { exactlyTrue, type ShapesOf } from './shapes.ts';

/** Counts only: nothing of what the store holds. */
export interface StoreStatus {
  path: string;
  schemaVersion: number;
  accounts: number;
  messages: number;
  blobs: number;
  secrets: number;
}

export interface ThisComputerOperations {
  storeStatus(): StoreStatus;
  /** As the operating system says, which may have been changed elsewhere. */
  launchAtLogin(): { enabled: boolean };
  /** Answers what the operating system says afterwards. */
  setLaunchAtLogin(enabled: boolean): { enabled: boolean };
  /** Whether email links open here (null: nobody can tell), and whether to ask the person about it. */
  emailApp(): { isDefault: boolean | null; ask: boolean };
  /** Opens the system's own settings: only the person can choose. */
  chooseEmailApp(): { opened: true };
  neverAskEmailApp(): { said: 'no' };
}

export const thisComputerOperations: ShapesOf<ThisComputerOperations> = {
  storeStatus: [],
  launchAtLogin: [],
  setLaunchAtLogin: [exactlyTrue],
  emailApp: [],
  chooseEmailApp: [],
  neverAskEmailApp: [],
};
