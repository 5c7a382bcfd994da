import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { App } from 'electron';
import { program, settingsFolder } from './paths.ts';
import { isHeadless } from './testing.ts';

/** The entry of the installed package, by which the desktop knows the program. */
const ENTRY = 'veltrane-mail.desktop';

/** What a headless run was asked for: nothing of it reaches the person's desktop. */
const memory = { openAtLogin: false, schemes: new Set<string>() };

/** What `app` offers of starting at login and of being the program for a kind of link. */
export const desktopEntries = {
  setLoginItemSettings({ openAtLogin = false, args = [] }) {
    if (isHeadless()) {
      memory.openAtLogin = openAtLogin;
      return;
    }
    const file = loginFile();
    if (!openAtLogin) return rmSync(file, { force: true });
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, entryOf(commandLine([process.execPath, ...process.execArgv, ...startedScript(), ...args])));
  },
  getLoginItemSettings: () => ({ openAtLogin: isHeadless() ? memory.openAtLogin : startsAtLogin() }),
  /** A copy run from its sources names what starts it. Without that, only the installed package can be chosen. */
  setAsDefaultProtocolClient(scheme: string, path?: string, args: string[] = []): boolean {
    if (isHeadless()) {
      memory.schemes.add(scheme);
      return true;
    }
    let entry = ENTRY;
    if (!isInstalled()) {
      if (!path) return false;
      entry = `veltrane-mail-${scheme}.desktop`;
      writeLinkEntry(entry, scheme, [path, ...process.execArgv, ...args]);
    }
    if (isChosen(scheme, entry)) return true;
    return spawnSync('xdg-mime', ['default', entry, `x-scheme-handler/${scheme}`]).status === 0;
  },
  isDefaultProtocolClient(scheme: string): boolean {
    if (isHeadless()) return memory.schemes.has(scheme);
    if (isChosen(scheme)) return true;
    const answer = spawnSync('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme}`], { encoding: 'utf8' });
    return answer.stdout?.trim() === ENTRY;
  },
} satisfies Pick<App, 'setLoginItemSettings' | 'setAsDefaultProtocolClient' | 'isDefaultProtocolClient'> & {
  getLoginItemSettings(): Pick<Electron.LoginItemSettings, 'openAtLogin'>;
};

const loginFile = (): string => join(settingsFolder(), 'autostart', ENTRY);

/** Desktops do not remove an entry that the person switches off in their settings: they mark it. */
function startsAtLogin(): boolean {
  const file = loginFile();
  return existsSync(file) && !/^(?:Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/m.test(readFileSync(file, 'utf8'));
}

/** As the person's own settings say. Asking the desktop's tool takes 70 ms, which every start would wait for. */
function isChosen(scheme: string, entry = ENTRY): boolean {
  const file = join(settingsFolder(), 'mimeapps.list');
  return existsSync(file) && readFileSync(file, 'utf8').includes(`\nx-scheme-handler/${scheme}=${entry}`);
}

const startedScript = (): string[] => (process.argv[1] ? [resolve(process.argv[1])] : []);

const entryOf = (command: string, ...more: string[]): string =>
  ['[Desktop Entry]', 'Type=Application', `Name=${program.name}`, `Exec=${command}`, ...more, ''].join('\n');

/** Opens links of this kind and stands in no menu. */
function writeLinkEntry(name: string, scheme: string, command: string[]): void {
  const folder = join(ownData(), 'applications');
  mkdirSync(folder, { recursive: true });
  const type = `MimeType=x-scheme-handler/${scheme};`;
  writeFileSync(join(folder, name), entryOf(`${commandLine(command)} %u`, type, 'NoDisplay=true'));
}

/** Plain words stay as they are: not every program that opens links reads quotes. */
const commandLine = (command: string[]): string =>
  command.map((argument) => (/^[\w./:=@+-]+$/.test(argument) ? argument : quote(argument))).join(' ');

/** Quoted once for the command line and once more for the file, which reads backslashes itself. */
const quote = (argument: string): string =>
  `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;

const ownData = (): string => process.env.XDG_DATA_HOME || join(homedir(), '.local/share');

function isInstalled(): boolean {
  const shared = (process.env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':');
  return [ownData(), ...shared].some((folder) => existsSync(join(folder, 'applications', ENTRY)));
}
