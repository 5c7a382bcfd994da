/*
 * Reports on and changes how the program sits on this computer: its store, its start at login and
 * its place as the email app. The email answers work together: `neverAskEmailApp` stores the
 * preference that `emailApp` later hands to `shouldAsk`.
 */
import type { ThisComputerOperations } from '../../bridge/operations/this-computer.ts';
import { app, shell } from '../../shell/index.ts';
import { isDefault, registered, SETTINGS_PAGE, shouldAsk } from '../desktop/default-app.ts';
import { launchesAtLogin, setLaunchAtLogin } from '../desktop/os.ts';
import { built } from '../frame.ts';
import { storePath } from '../places.ts';
import { CHECKING } from '../switches.ts';
import type { HandlersOf } from './handlers.ts';

export const thisComputerHandlers: HandlersOf<ThisComputerOperations> = {
  storeStatus() {
    // Scalar subqueries bring the version and the four counts back in one row.
    const counts = built('store')
      .sql(
        `SELECT (SELECT version FROM schema_version) AS schemaVersion, (SELECT COUNT(*) FROM accounts) AS accounts,
           (SELECT COUNT(*) FROM messages) AS messages, (SELECT COUNT(*) FROM blobs) AS blobs,
           (SELECT COUNT(*) FROM secrets) AS secrets`,
      )
      .get() as Omit<ReturnType<ThisComputerOperations['storeStatus']>, 'path'>;
    return { path: storePath(), ...counts };
  },
  launchAtLogin: () => ({ enabled: launchesAtLogin() }),
  setLaunchAtLogin(enabled) {
    setLaunchAtLogin(enabled);
    // Asked of the system again, so the answer is what took effect and not merely what was
    // requested.
    return { enabled: launchesAtLogin() };
  },
  async emailApp() {
    const { platform } = process;
    const packaged = app.isPackaged;
    const opensHere = await isDefault(app, process.execPath);
    const mailbox = built('mailbox');
    // `registered()` runs only for a packaged program on Windows; elsewhere the `&&` chain stops
    // at false. A preference never set becomes an empty string.
    const ask = shouldAsk({
      ...{ platform, packaged, isDefault: opensHere, checklist: CHECKING },
      registered: platform === 'win32' && packaged && (await registered()),
      said: mailbox.pref('email_app_answer') ?? '',
      hasMailbox: mailbox.list().length > 0,
    });
    return { isDefault: opensHere, ask };
  },
  async chooseEmailApp() {
    await shell.openExternal(SETTINGS_PAGE);
    return { opened: true };
  },
  neverAskEmailApp() {
    built('mailbox').setPref('email_app_answer', 'no');
    return { said: 'no' };
  },
};
