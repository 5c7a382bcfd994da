import { spawn } from 'node:child_process';

// The program is installed for everybody on the computer, so its installer needs an administrator's rights. Windows asks
// for them only when PowerShell starts the installer.

/** The installer shows no pages, and opens the program again when it is done. */
export const SWITCHES = ['--updated', '/S', '--force-run'] as const;
/** The same for a person who has quit. */
export const QUIET_SWITCHES = ['--updated', '/S'] as const;

/** The only words that ever reach the installer. */
export const KNOWN_SWITCHES: ReadonlySet<string> = new Set(SWITCHES);

/** After "declined" and "failed" nothing has changed. */
export type InstallOutcome = 'started' | 'declined' | 'failed';

/** Windows' code for No at its question. */
export const DECLINED = 1223;

export const WORDS = {
  notWindows: 'On this system a new version is installed from the website, not from here.',
  nothing: 'There is no new version to install yet.',
  behind: 'Updates are not installed while a check runs behind the screen.',
  busy: 'The update is already on its way.',
  download: 'The new version did not finish downloading. Nothing was installed — try again later.',
  mismatch: 'The download did not match the signed release, so it was thrown away. Nothing was installed.',
  declined: 'Windows was not given permission, so nothing was installed.',
  failed: 'Windows would not start the installer. Nothing was installed.',
} as const;

/** Why a press of "Install it" cannot install now, or null. What the person can do nothing about comes first. */
export function whyNot(facts: {
  platform: string;
  found: string | null;
  behind: boolean;
  busy: boolean;
}): string | null {
  if (facts.platform !== 'win32') return WORDS.notWindows;
  if (!facts.found) return WORDS.nothing;
  if (facts.behind) return WORDS.behind;
  return facts.busy ? WORDS.busy : null;
}

/** Ends with 0 once the installer runs, else with Windows' own code. */
export function scriptFor(switches: readonly string[]): string {
  if (switches.length === 0 || !switches.every((each) => KNOWN_SWITCHES.has(each))) {
    throw new Error('not an installer switch');
  }
  return `$ErrorActionPreference = 'Stop'
$switches = @(${switches.map((each) => `'${each}'`).join(', ')})
try {
  Start-Process -FilePath $env:VTR_UPDATE_INSTALLER -ArgumentList $switches -Verb RunAs
  exit 0
} catch {
  $e = $_.Exception
  while ($e) {
    if ($e -is [System.ComponentModel.Win32Exception]) { exit $e.NativeErrorCode }
    $e = $e.InnerException
  }
  exit 1
}`;
}

export const outcomeOf = (code: number | null): InstallOutcome =>
  code === 0 ? 'started' : code === DECLINED ? 'declined' : 'failed';

/** Answers once the installer runs. It then waits for this program to end. */
export function startInstaller(file: string, switches: readonly string[]): Promise<InstallOutcome> {
  const { SystemRoot = 'C:\\Windows' } = process.env;
  // By its whole path: another program of this name could come first on the search path.
  const interpreter = `${SystemRoot}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`;
  const policy = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Restricted'];
  const ended = new Promise<InstallOutcome>((settle) => {
    const child = spawn(interpreter, [...policy, '-Command', scriptFor(switches)], {
      // Not on the command line, where a quote in a folder's name would begin another command.
      env: { ...process.env, VTR_UPDATE_INSTALLER: file },
      windowsHide: true,
      stdio: 'ignore',
    });
    child.on('error', () => settle('failed'));
    child.on('exit', (code) => settle(outcomeOf(code)));
  });
  return ended.catch(() => 'failed');
}
