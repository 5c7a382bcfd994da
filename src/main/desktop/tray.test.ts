import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { type BrowserWindow, testing } from '../../shell/index.ts';
import { closeToTray, MailTray } from './tray.ts';

testing?.begin();

test('the icon has a menu whose words do what they say, until it goes', () => {
  const done: string[] = [];
  const acts = (name: string) => () => done.push(name);
  const tray = new MailTray({ show: acts('show'), sync: acts('sync'), compose: acts('compose'), quit: acts('quit') });
  const labels = ['Open Veltrane Mail Client', 'Get mail now', 'Write a message', 'Quit'];
  assert.deepEqual(tray.labels(), labels);
  for (const label of labels) tray.press(label);
  tray.tray?.emit('click');
  assert.deepEqual(done, ['show', 'sync', 'compose', 'quit', 'show']);
  assert.throws(() => tray.press('quit'), { message: 'no tray menu item called quit' });

  tray.explainOnce();
  tray.explainOnce();
  assert.deepEqual(
    testing?.log.map(({ title }) => title),
    ['Still running'],
  );
  assert.equal(tray.hasIcon(), true);
  tray.destroy();
  assert.deepEqual([tray.hasIcon(), tray.labels()], [false, []]);
});

test('a closed window hides where an icon brings it back, and ends the program where none does', () => {
  const seen: string[] = [];
  const close = (hasIcon: boolean, { quitting = false, held = false } = {}) => {
    const state = { quitting };
    const quit = () => {
      seen.push('quit');
      state.quitting = !held;
    };
    const window = Object.assign(new EventEmitter(), { hide: () => seen.push('hidden') });
    const tray = { hasIcon: () => hasIcon, explainOnce: () => seen.push('explained') };
    closeToTray(window as unknown as BrowserWindow, tray, state, quit);
    window.emit('close', { preventDefault: () => seen.push('kept') });
    return seen.splice(0);
  };
  assert.deepEqual(close(true), ['kept', 'hidden', 'explained']);
  assert.deepEqual(close(false), ['quit']);
  assert.deepEqual(close(false, { held: true }), ['quit', 'kept'], 'words would have been lost');
  assert.deepEqual(close(true, { quitting: true }), []);
});
