import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { PublishedCalendar, published, publishedEvent } from '../support/published-calendar.ts';

test('a subscription whose publisher has gone keeps its events and says so, until the person leaves it', async () => {
  await using calendar = await PublishedCalendar.start();
  await using live = await LivePage.withMail();
  await live.run(({ VtrCalendar }) => VtrCalendar.showView('calendar'));
  const subscribe = async (address: string) => {
    await live.run(({ $ }, url) => {
      $('feed-url', HTMLInputElement).value = url;
    }, address);
    await live.click('#feed-add');
    await live.until(({ $ }) => !$('feed-add', HTMLButtonElement).disabled);
  };
  const today = new Date().toISOString().slice(0, 10).replaceAll('-', '');
  calendar.answer = published(publishedEvent('lunch', 'Lunch').replace('20260810', today));

  await live.click('#feed-manage');
  await live.until(({ $ }) => !$('feed-editor').hidden);
  await subscribe(calendar.address.replace('https:', 'http:'));
  assert.match(await live.run(({ $ }) => $('feed-error').textContent ?? ''), /only fetch a calendar over https/);
  await subscribe(calendar.address);
  await live.until(({ $ }) => $('cal-grid').textContent?.includes('Lunch'));

  calendar.answer = { status: 410 };
  await live.click('[data-action="rename-feed"]');
  await live.run(() => {
    const field = document.querySelector<HTMLInputElement>('.feed-rename input');
    if (field) field.value = 'Canteen';
  });
  await live.click('[data-action="refresh-feed"]');
  await live.until(({ $ }) => $('cal-feeds').textContent?.includes('did not work — its server turned us away.'));
  await live.until(() => document.querySelector<HTMLInputElement>('.feed-rename input')?.value === 'Canteen');
  await live.press('Enter');
  await live.until(({ $ }) => $('cal-feeds').querySelector('.rail-label')?.textContent === 'Canteen');
  assert.ok(await live.run(({ $ }) => $('cal-grid').textContent?.includes('Lunch')));

  await live.click('[data-action="remove-feed"]');
  assert.equal(
    await live.run(() => document.querySelector('[data-action="remove-feed"]')?.textContent),
    'Remove — press again',
  );
  await live.click('[data-action="remove-feed"]');
  await live.until(({ $ }) => !$('cal-feed-empty').hidden && !$('cal-grid').textContent?.includes('Lunch'));
});
