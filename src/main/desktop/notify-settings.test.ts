import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notifySettings, quietWindow, reminderLead } from './notify-settings.ts';

const reader =
  (stored: Record<string, string>) =>
  (name: string): string | null =>
    stored[name] ?? null;

test('a blank hour is no hour, never midnight', () => {
  assert.deepEqual(quietWindow(reader({ quiet_from: ' ', quiet_to: '22' })), { startHour: null, endHour: 22 });
  assert.deepEqual(quietWindow(reader({ quiet_from: '0', quiet_to: '24' })), { startHour: 0, endHour: null });
  assert.deepEqual(quietWindow(reader({ quiet_from: '7.5' })), { startHour: null, endHour: null });
});

test('only its own off-word switches a notification setting off', () => {
  assert.deepEqual(notifySettings(reader({})), { mail: true, sound: true, preview: true });
  const off = reader({ notify_mail: ' OFF ', notify_sound: 'quiet', notify_preview: ' Quiet ' });
  assert.deepEqual(notifySettings(off), { mail: false, sound: true, preview: false });
});

test('meetings are announced ten minutes ahead unless a number says otherwise', () => {
  const lead = (stored: Record<string, string>) => reminderLead(reader(stored));
  assert.deepEqual([lead({}), lead({ remind_minutes: ' ' }), lead({ remind_minutes: '0' })], [10, 10, 0]);
});
