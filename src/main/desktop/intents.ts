import { resolve } from 'node:path';
import { app } from '../../shell/index.ts';
import { ATTACH_SCHEME, applyAttachUrl, attachUrlFromArgv } from '../ai/account.ts';
import { poll } from '../background/poll.ts';
import { frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import { mailtoFromArgv, parseMailto } from '../mailbox/mailto.ts';
import { showWindow } from '../windows/main-window.ts';
import { send } from '../windows/push.ts';
import { intentFromArgv, type LaunchIntent } from './os.ts';

// What a launch asks for by its command line: this process's own at the first start, later ones handed over by the
// copies that found this one running.

/** Fills a composer and stops there: the person looks at it and presses Send. */
export function openMailto(link: string | null): boolean {
  const draft = parseMailto(link);
  if (!draft) return false;
  showWindow();
  send('vtr:menu-compose', draft);
  return true;
}

export function actOnIntent(intent: LaunchIntent, { firstRun = false } = {}): void {
  switch (intent) {
    case 'hidden':
      if (firstRun) frame.mainWindow?.hide();
      return;
    case 'compose':
      showWindow();
      send('vtr:menu-compose', null);
      return;
    case 'sync':
      poll();
      showWindow();
  }
}

export function actOnArguments(argv: readonly string[], options?: { firstRun: boolean }): void {
  openMailto(mailtoFromArgv(argv));
  actOnIntent(intentFromArgv(argv), options);
  applyAttachUrl(attachUrlFromArgv(argv));
}

/** Some systems hand a clicked link over as an event instead. */
export function openUrl(url: string): void {
  if (url.startsWith(`${ATTACH_SCHEME}://`)) applyAttachUrl(url);
  else openMailto(url);
}

/** On Windows the installer registers the program for email links, and the person chooses it there. */
export function claimMailto(): void {
  if (process.platform === 'win32') return;
  try {
    app.setAsDefaultProtocolClient('mailto');
  } catch (failure) {
    tagged('mailto')(messageOf(failure));
  }
}

/** Claimed at every start and not at the moment of use: the first handback after an install must already find us. */
export function claimAttachScheme(): void {
  const [, script] = process.argv;
  try {
    if (!app.isPackaged && script) {
      // Run from its sources: the system must start the program and not the bare shell.
      app.setAsDefaultProtocolClient(ATTACH_SCHEME, process.execPath, [resolve(script)]);
    } else app.setAsDefaultProtocolClient(ATTACH_SCHEME);
  } catch (failure) {
    tagged('attach')(messageOf(failure));
  }
}
