/*
 * Checks the choice of playback rate as a pure function: each case changes a few fields of a calm
 * backlog and compares only the listed fields of the decision.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultCatchUp } from '../testing/catch-up-settings.ts';
import { chooseBoundaryDecision, type CueBacklog } from './catch-up.ts';

const calm = {
  itemId: 'cue',
  queuedAudioMs: 0,
  oldestPendingAgeMs: 0,
  ownCharacters: 20,
  waitingCharacters: 0,
  msPerCharacter: [],
};
/** The upper median is 60. */
const msPerCharacter = [500, 60, 10, 50];

/**
 * The limits include their own value, so 1199 ms is normal and 1200 ms is not. With a pace of 60,
 * 'much text' is (20 + 30) * 60 = 3000 ms, and 'text behind audio' is 100 + 20 * 60 = 1300 ms. Two
 * measures are too few for an estimate, so 900 characters change nothing there.
 */
const cases: [string, Partial<CueBacklog>, expected: object][] = [
  ['just under both limits', { queuedAudioMs: 1199, oldestPendingAgeMs: 2499 }, { mode: 'normal', requestedRate: 1 }],
  ['some queued audio', { queuedAudioMs: 1200 }, { mode: 'catchup', requestedRate: 1.08 }],
  ['much queued audio', { queuedAudioMs: 3000 }, { mode: 'strong', requestedRate: 1.15 }],
  ['a wait', { oldestPendingAgeMs: 2500 }, { mode: 'catchup' }],
  ['a long wait', { oldestPendingAgeMs: 4000 }, { mode: 'strong' }],
  ['much text at an unknown pace', { waitingCharacters: 900, msPerCharacter: [60, 60] }, { mode: 'normal' }],
  ['much text', { waitingCharacters: 30, msPerCharacter }, { mode: 'strong', estimatedPendingAudioMs: 3000 }],
  ['text behind audio', { queuedAudioMs: 100, msPerCharacter }, { mode: 'catchup', estimatedTotalWorkMs: 1300 }],
  ['one long cue alone', { ownCharacters: 100, msPerCharacter }, { mode: 'normal', estimatedTotalWorkMs: 6000 }],
];
for (const [what, backlog, expected] of cases) {
  test(`${what}: ${JSON.stringify(expected)}`, () => {
    assert.partialDeepStrictEqual(chooseBoundaryDecision({ ...calm, ...backlog }, defaultCatchUp), expected);
  });
}

// 9000 ms is far above the limit for the strong mode, so only the changed setting can hold the
// rate at 1.
test('never speeds up when switched off, or when the pitch may not be kept', () => {
  for (const change of [{ enabled: false }, { preservePitch: false }]) {
    const decision = chooseBoundaryDecision({ ...calm, queuedAudioMs: 9000 }, { ...defaultCatchUp, ...change });
    assert.equal(decision.requestedRate, 1);
  }
});
