import type { Session } from './connection.ts';

/** All that the engine can be asked for on a page's behalf. Writing to the clipboard is left out: the program does it. */
const PERMISSIONS = [
  'accelerometer',
  'ambient-light-sensor',
  'background-fetch',
  'background-sync',
  'camera',
  'captured-surface-control',
  'clipboard-read',
  'display-capture',
  'geolocation',
  'gyroscope',
  'idle-detection',
  'keyboard-lock',
  'local-fonts',
  'local-network-access',
  'magnetometer',
  'microphone',
  'midi',
  'nfc',
  'notifications',
  'payment-handler',
  'periodic-background-sync',
  'persistent-storage',
  'pointer-lock',
  'screen-wake-lock',
  'speaker-selection',
  'storage-access',
  'top-level-storage-access',
  'web-app-installation',
  'window-management',
];

/** No page may use a device, learn where the person is or save a file, whatever it asks. */
export function refuseEverything(browser: Session): void {
  browser.tell('Browser.setDownloadBehavior', { behavior: 'deny' });
  for (const name of PERMISSIONS) {
    // An engine that does not know the name does not have the thing either.
    browser.send('Browser.setPermission', { permission: { name }, setting: 'denied' }).catch(() => {});
  }
}
