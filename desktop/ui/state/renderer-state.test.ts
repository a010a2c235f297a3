/*
 * Drives the shared renderer state through whole session and account lifecycles and checks what
 * remains afterwards. The two helpers call the live record's verbs in the order they depend on:
 * one builds a signed-in session that is running, the other takes it through the stop. The tests
 * then look across records, because one verb on the live record or on the membership also changes
 * the probe, service and last-session records. Each test builds its own state, so no record
 * carries over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SETTINGS } from '../../src/host/settings/settings-record.ts';
import type { ApiConnectionView } from '../../src/shared/providers/provider-types.ts';
import { createRendererState, type RendererState } from './renderer-state.ts';
import { SIGNED_OUT, signedIn } from './testing/sample-membership.ts';

/** A member's platform session that went live at 10 s. */
function runningSession(): RendererState {
  const state = createRendererState();
  state.keepMembership(signedIn());
  state.live.beginStart();
  // Has to follow `beginStart`, which sets the hosted session back to null.
  state.live.keepHostedSession({
    id: 'hosted',
    sessionId: 'hosted',
    state: 'ACTIVE',
    transport: 'direct',
    urls: { translation: '' },
    translationOutputMode: 'audio',
    voiceClone: false,
    nativeAudioWithOpeningTts: false,
  });
  // `historyAvailable: false` makes `acceptStart` leave a save notice, which the account-change
  // test needs to see erased.
  const reply = { id: 'runtime', historyAvailable: false, translationTuning: null, aiOpeningText: null };
  state.live.acceptStart(reply, DEFAULT_SETTINGS, { translation: null, voice: null });
  const memory = {
    enabled: false,
    revision: 0,
    appliedCount: 0,
    truncated: false,
    scope: DEFAULT_SETTINGS.memoryScope,
  };
  state.live.goLive({ ...memory, entries: [], phrases: {}, protectedTargets: [] }, { epochMs: 10_000, monotonicMs: 1 });
  // `endSession` does not reset `liveStarting`, so without this call `locked` would stay true
  // after the stop.
  state.live.endStart();
  return state;
}

function stopSession({ live }: RendererState): void {
  live.noteStopRequested();
  // Must run before `endSession`, which clears both the platform session id and the start time
  // that the summary is built from. From 10,000 to 71,900 ms is 61.9 s, rounded down to 61.
  live.beginStop('', 71_900);
  live.endSession();
  live.releaseSessionId();
}

test('a page context survives a refresh, but not a sign-out, even when the same account comes back', () => {
  const { account, keepMembership } = createRendererState();
  const signedOut = account.capturePageContext();
  assert.equal(account.isPageContextCurrent(signedOut), false);
  assert.equal(account.isAccountUnchanged(signedOut), true);

  assert.equal(keepMembership(signedIn()), true);
  const context = account.capturePageContext();
  // The same account id, still authenticated, counts as a refresh, so nothing is forgotten.
  assert.equal(keepMembership(signedIn()), false);
  assert.equal(account.isPageContextCurrent(context), true);

  keepMembership(SIGNED_OUT);
  keepMembership(signedIn());
  assert.equal(account.isPageContextCurrent(context), false);
});

test('a stop leaves a summary, which a repeated stop does not erase', () => {
  const state = runningSession();
  assert.equal(state.live.setInputHeld(true), true);
  stopSession(state);
  // By now no session object, running flag or runtime id is left, so `beginStop` returns early and
  // the first summary stands.
  stopSession(state);
  // The platform's id takes precedence over the host's `runtime`.
  assert.deepEqual(state.lastSession.lastSessionRecord, { id: 'hosted', elapsedSeconds: 61, reason: '' });
  assert.equal(state.live.locked, false);
  assert.equal(state.live.inputHeld, false);
  assert.equal(state.live.setInputHeld(true), false);
  assert.equal(state.live.lastRuntimeSessionId, 'runtime');
  assert.equal(state.probe.checkedProvider, null);
});

test('only the last session settles, and once closed it stays closed', () => {
  const state = runningSession();
  const { live, lastSession } = state;
  stopSession(state);
  lastSession.noteHostedStopState({ hostedStopSessionId: 'hosted', hostedStopState: 'RECONCILING' });
  live.noteHostedEvent({ sessionId: 'other', state: 'CLOSED', code: '' });
  // This event passes the id filter, since the summary names `hosted`, yet the settlement state
  // must not go back to active.
  live.noteHostedEvent({ sessionId: 'hosted', state: 'ACTIVE', code: '' });
  assert.deepEqual(lastSession.hostedStopStatus, { id: 'hosted', state: 'RECONCILING' });
  live.noteHostedEvent({ sessionId: 'hosted', state: 'CLOSED', code: '' });
  lastSession.noteHostedStopState({ hostedStopSessionId: 'hosted', hostedStopState: 'DRAINING' });
  assert.deepEqual(lastSession.hostedStopStatus, { id: 'hosted', state: 'CLOSED' });
});

test('the next account sees nothing of the former one, not even a session that ends after the change', () => {
  const state = runningSession();
  state.account.setAgreementState('accepted');
  state.service.setUnsavedServiceAccount('account-1');
  const connections = [{ id: 'connection-1' } as ApiConnectionView];
  state.service.keepConnections({ ...state.service.apiConnectionState, connections });
  assert.notEqual(state.lastSession.historySaveNotice, '');
  state.keepMembership(signedIn('account-2'));
  assert.equal(state.live.hostedSession, null);
  // The account change removed the platform session but left the live one running. This stop
  // therefore reports the id `runtime`, and the summary must still stay empty.
  stopSession(state);
  assert.equal(state.account.agreementState, 'pending');
  assert.equal(state.service.unsavedServiceAccountId, null);
  assert.deepEqual(state.service.apiConnectionState.connections, []);
  assert.equal(state.lastSession.historySaveNotice, '');
  assert.equal(state.lastSession.lastSessionRecord.id, '');
});

test('the window stays locked until its one stop has ended, also when that fails', async () => {
  const { live } = createRendererState();
  const work = Promise.withResolvers<void>();
  const first = live.sessionStopGate.stop(() => work.promise);
  // The second caller gets the very same promise, and its action must never run.
  assert.equal(
    live.sessionStopGate.stop(() => assert.fail()),
    first,
  );
  assert.equal(live.locked, true);
  work.reject(new Error('stuck'));
  // Called in the same turn as the rejection, while the stop still counts as running; with none
  // running, `waitForStop` would resolve.
  await assert.rejects(live.sessionStopGate.waitForStop(), /stuck/);
  assert.equal(live.locked, false);
});
