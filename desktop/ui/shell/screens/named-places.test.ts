// A message that sends the seller to a button or a page must call it by the name that stands there.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { ALERT_MESSAGES } from '../../messages/alerts.ts';
import { LIVE_FAULTS, LIVE_NOTICES, microphoneBack, microphoneReplaced } from '../../messages/live-notices.ts';
import { LOCAL_FAILURE_RULES } from '../../messages/local-failures.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { CHAT_NOT_AGREED } from '../../messages/workbench-refusals.ts';
import { stopTexts } from '../../session/control/stop-texts.ts';
import { changed, IDLE, LIVE } from '../testing/sample-snapshots.ts';
import { shellTests } from '../testing/shell-tests.ts';

/**
 * Collects the texts that can send the seller somewhere, picks out the quoted names that follow
 * words such as 在 or 点, and checks each against the names found on the rendered shell. The screens
 * are shown one after another, and one list of names grows across them, so a place passes if it
 * stands on any of them. The second test needs no page: it reads the titles from the HTML files
 * and looks for them in the routing texts.
 */
const openShell = shellTests(import.meta);

const correctionReview = { saved: 1, highRiskSkipped: 1, waiting: 1, failed: 1 };
/** Only the workbench's pause can fail so, and the button stands there. */
const { pauseFailed: _, ...refusals } = SESSION_REFUSALS;
const notices = [
  ...Object.values({ ...LIVE_FAULTS, ...LIVE_NOTICES }),
  microphoneReplaced(''),
  microphoneBack(''),
  stopTexts('user', { confirmed: true, correctionReview }, false).message,
];
/**
 * SHELL_TEXT also holds functions that need arguments. The filter drops them, so a place named
 * only in such a text is not checked here.
 */
const MESSAGES = [
  ...notices.flatMap(({ running, paused, ending }) => [running, paused, ending]),
  ...Object.values({ ...ALERT_MESSAGES, ...refusals }),
  ...Object.values(SHELL_TEXT).filter((text) => typeof text === 'string'),
  ...LOCAL_FAILURE_RULES.map(([, text]) => text),
  CHAT_NOT_AGREED,
];
/** Such as: 请在“设置”的“常见问答”里. */
const PLACE = /(?:在|到|点|打开|放入|放进|把|改回)((?:“[^”]+”的?)+)/g;

/**
 * PLACE captures a whole run of quoted names, because a repeated group would keep only its last
 * one. The inner pattern then takes the run apart: “设置”的“常见问答” gives 设置 and 常见问答, and a path
 * written as “A → B” gives A and B.
 */
const placesIn = (text: string) =>
  [...text.matchAll(PLACE)].flatMap(([, place]) =>
    [...place!.matchAll(/“([^”]+)”/g)].flatMap(([, name]) => name!.split(' → ')),
  );

const namesOn = (page: Page) =>
  page
    .locator('button, h1, h2, h3, label, .tf-setting-row')
    .evaluateAll((all) => all.flatMap((it) => [it.textContent.trim(), it.ariaLabel ?? '']));

// The settings come last, as the click leaves the screens that the snapshots show.
test('each place that a message names stands on a screen', async (t) => {
  const { page, button, show } = await openShell(t, LIVE);
  const names = await namesOn(page);
  await show(changed(LIVE, { inputHeld: true }));
  names.push(...(await namesOn(page)));
  await show(changed(IDLE, { service: { source: 'byok' } }));
  names.push(...(await namesOn(page)));
  await button('设置').click();
  names.push(...(await namesOn(page)));
  const places = new Set(MESSAGES.flatMap(placesIn));
  // Without this, a pattern that no longer matches would leave nothing to compare, and the test
  // would pass.
  assert.ok(places.size >= 5, 'the pattern finds places');
  // Comparing the list of missing names with an empty one makes a failure print the names
  // themselves.
  assert.deepEqual(
    [...places].filter((place) => !names.includes(place)),
    [],
  );
});

test('the routing guide names the windows as the streaming software lists them', () => {
  const titleOf = (file: string) =>
    /<title>(.+)<\/title>/.exec(readFileSync(new URL(`../../${file}.html`, import.meta.url), 'utf8'))?.[1];
  for (const software of ['OBS', 'LIVE Studio']) {
    assert.match(SHELL_TEXT.routeGuideAudioApplication(software), new RegExp(`选择「${titleOf('index')}」`));
    assert.match(SHELL_TEXT.routeGuideSubtitleWindow(software), new RegExp(`选择「${titleOf('overlay')}」`));
  }
});
