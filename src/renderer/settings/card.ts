import { $ } from '../kit/elements.ts';
import { wentWrong } from '../kit/failure.ts';
import { neighbours, type SettingsPane } from '../kit/neighbours.ts';
import { fillAbout } from './about.ts';
import { fillAlerts } from './alerts.ts';
import { fillAway } from './away.ts';
import { refreshComputerPane } from './computer.ts';
import { refreshFolderManager } from './folders.ts';
import { fillIdentity } from './identity/index.ts';
import { mail } from './mail.ts';
import { refreshRules } from './rules/list.ts';
import { closeSettings, flushSettings } from './saving.ts';

interface PaneReading {
  /** Each time the card opens, and when another mailbox is taken in hand. */
  fill?: () => Promise<unknown>;
  /** Each time the pane is shown: it asks the mail server, or counts a whole disk. */
  show?: () => Promise<unknown>;
}

const READINGS: Record<SettingsPane, PaneReading> = {
  identity: { fill: fillIdentity },
  // What draws the mail view keeps its controls current.
  reading: {},
  folders: { show: refreshFolderManager },
  rules: { fill: refreshRules },
  away: { fill: fillAway },
  alerts: { fill: fillAlerts },
  computer: { show: refreshComputerPane },
  about: { fill: fillAbout },
};

const isPane = (name: string | undefined): name is SettingsPane => name !== undefined && Object.hasOwn(READINGS, name);

let shown: SettingsPane = 'identity';

const tabs = [...$('settings-tabs').querySelectorAll<HTMLElement>('[data-pane]')];

export function showPane(name: SettingsPane): void {
  shown = name;
  for (const tab of tabs) {
    const isShown = tab.dataset.pane === name;
    tab.ariaSelected = String(isShown);
    // Tab passes the list in one step; its arrow keys choose.
    tab.tabIndex = isShown ? 0 : -1;
    $(`pane-${tab.dataset.pane}`).hidden = !isShown;
  }
  hideWhatNeedsMailbox();
  $('settings-body').scrollTop = 0;
  void READINGS[name].show?.().catch(() => {});
}

/** Before there is a mailbox, nothing of one could be saved. */
function hideWhatNeedsMailbox(): void {
  const isMissing = mail().mailbox() === null;
  for (const part of $('settings-body').querySelectorAll<HTMLElement>('[data-of-mailbox]')) part.hidden = isMissing;
  $('settings-nobody').hidden = $(`pane-${shown}`).querySelector(':scope > :not([hidden])') !== null;
}

/** Each pane by itself: what cannot be read takes no other with it. */
async function fillPanes(): Promise<void> {
  const filled = await Promise.allSettled(Object.values(READINGS).map((pane) => pane.fill?.()));
  const failed = filled.find((each) => each.status === 'rejected');
  if (failed) wentWrong('Not every setting could be read.', failed.reason);
}

/** Opens on the mailboxes unless it is told otherwise. Open already, it is filled again. */
export async function openSettings(pane: SettingsPane = 'identity'): Promise<void> {
  $('settings').hidden = false;
  showPane(pane);
  tabs.find((tab) => tab.dataset.pane === pane)?.focus();
  await fillPanes();
}

/** What is shown may all have changed. The pane stays. */
export async function refreshSettings(): Promise<void> {
  if ($('settings').hidden) return;
  await flushSettings();
  void READINGS[shown].show?.().catch(() => {});
  await fillPanes();
}

function stepPaneTab(event: KeyboardEvent): void {
  const here = tabs.findIndex((tab) => tab.matches(':focus'));
  const next = { ArrowDown: here + 1, ArrowUp: here - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined || here === -1) return;
  event.preventDefault();
  event.stopPropagation();
  const tab = tabs.at(next % tabs.length);
  tab?.focus();
  tab?.click();
}

for (const tab of tabs) {
  tab.addEventListener('click', () => {
    const { pane } = tab.dataset;
    if (isPane(pane)) showPane(pane);
  });
}
$('settings-tabs').addEventListener('keydown', stepPaneTab);
$('settings-close').addEventListener('click', closeSettings);
$('btn-settings').addEventListener('click', () => void openSettings());
$('folder-manage').addEventListener('click', () => {
  void openSettings('folders');
  $('folder-new').focus();
});
$('folder-manage').hidden = false;

neighbours.settings = { open: openSettings, mailboxTaken: refreshSettings };
