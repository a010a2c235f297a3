/*
 * Checks the rules of the frame without a browser. Two tables cover the pure functions: which
 * screen a snapshot and a place lead to, and which changes give another render key and so rebuild
 * the screen. The last test puts the facade before a small control and changes the snapshot under
 * it, to see which calls get through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ShellControl } from '../control/shell-control.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import {
  changed,
  IDLE,
  LIVE,
  SIGNED_OUT_SHELL,
  STARTING,
  SUMMARY,
  type SnapshotChange,
} from '../testing/sample-snapshots.ts';
import { chooseScreen, FIRST_PLACE, renderKey, type Place } from './screen-choice.ts';
import type { ShellRoute } from './screen.ts';
import { createShellFacade } from './shell-facade.ts';

const unprepared = (base: ShellSnapshot) => changed(base, { onboarding: { completed: false } });
/**
 * Each row gives a snapshot, what differs from `FIRST_PLACE`, and the expected screen. The last
 * two differ only in the id: a summary shows until its own session id is the finished one.
 */
const screens: [ShellSnapshot, Partial<Place>, string][] = [
  [SIGNED_OUT_SHELL, { route: 'account' }, 'setup'],
  [unprepared(IDLE), { route: 'settings' }, 'setup'],
  [unprepared(IDLE), { route: 'account' }, 'account'],
  [unprepared(LIVE), {}, 'live'],
  [STARTING, {}, 'home'],
  [LIVE, { route: 'settings' }, 'settings'],
  [SUMMARY, { finishedSummaryId: 'earlier' }, 'summary'],
  [SUMMARY, { finishedSummaryId: SUMMARY.session.id }, 'home'],
];
for (const [snapshot, place, screen] of screens)
  test(`${snapshot.phase} at ${JSON.stringify(place)} shows ${screen}`, () =>
    assert.equal(chooseScreen(snapshot, { ...FIRST_PLACE, ...place }), screen));

/**
 * The same change can count on one route and not on another: a new output id during a session
 * keeps home but rebuilds settings, which shows it.
 */
const rebuilds: [ShellSnapshot, ShellRoute, SnapshotChange, boolean][] = [
  [SIGNED_OUT_SHELL, 'home', { microphones: [] }, false],
  [LIVE, 'home', { captions: [], output: { id: 'cable' } }, false],
  [LIVE, 'home', { publicChat: { enabled: false } }, true],
  [LIVE, 'settings', { output: { id: 'cable' } }, true],
  [IDLE, 'home', { microphoneLevel: 1, publicChat: { handle: '@new' } }, false],
  [IDLE, 'home', { balance: { micro: 1 } }, true],
  [IDLE, 'account', { balance: { micro: 1 } }, false],
  [IDLE, 'history', { output: { id: 'cable' }, checks: { audio: { status: 'attention' } } }, false],
  [LIVE, 'history', { phase: 'summary' }, true],
];
for (const [before, route, change, rebuilt] of rebuilds)
  test(`${JSON.stringify(change)} ${rebuilt ? 'rebuilds' : 'keeps'} the ${route} route while ${before.phase}`, () => {
    const place = { ...FIRST_PLACE, route };
    assert.equal(renderKey(before, place) !== renderKey(changed(before, change), place), rebuilt);
  });

test('the facade refuses changes during a session, and answers for members that the control lacks', async () => {
  let snapshot = LIVE;
  const reached: unknown[] = [];
  // `push` returns the new length, so each answer is the number of calls that have reached the
  // control.
  const answer = async (value: unknown) => String(reached.push(value));
  const control = { getSnapshot: () => snapshot, setLanguage: answer, setInputHeld: answer, sendReport: answer };
  const facade = createShellFacade(control as unknown as ShellControl);
  await assert.rejects(facade.setLanguage('ja'), /请先停止本场，再修改设置。/);
  await assert.rejects(facade.enterSupportMode(), /此设备未启用支持模式。/);
  // The control answered '1' here, but the facade does not pass that on.
  assert.equal(await facade.setInputHeld(true), undefined);
  snapshot = IDLE;
  await facade.setLanguage('ko');
  // The refused 'ja' is absent: it never reached the control.
  assert.deepEqual(reached, [true, 'ko']);
  // The third call to arrive, and this time its answer comes through.
  assert.equal(await facade.sendReport(), '3');
  await facade.openAbout();
  await assert.rejects(facade.listTranslationHistory(), /翻译记录暂不可用/);
});
