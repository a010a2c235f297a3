/*
 * Checks how progress points are cleaned, ordered and restored from a stored history. The cases
 * are small changes to one valid point, so a failure traces back to the member that was changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { progressPoint } from './testing/sample-events.ts';
import {
  isTranslationProgressAfter,
  normalizeTranslationProgress,
  normalizeTranslationProgressHistory,
} from './translation-progress.ts';

/**
 * Starting at 1000 in generation 3 leaves room below for the cases with 999 and generation 2.
 */
const point = { ...progressPoint(5000), segmentStartElapsedMs: 1000, generation: 3 };
const { subtitleRendered: _optional, ...requiredStages } = point.stages;

test('a point loses its unknown members, and may leave out the rendered subtitles', () => {
  const sent = {
    ...point,
    sessionId: 'any',
    stages: { ...requiredStages, sent: { ...point.stages.sent, text: '九' } },
  };
  assert.deepEqual(normalizeTranslationProgress(sent), point);
});

test('one wrong member refuses the whole point', () => {
  // Several miss by the least step: a segment start or a stage time of 5001 lies 1 ms after the
  // point's own 5000.
  const flaws = [
    { schemaVersion: 2 },
    { segmentStartElapsedMs: 5001 },
    { elapsedMs: 5000.5 },
    { paused: 0 },
    { phase: 'stuck' },
    { automaticAction: 'reconnect' },
    { stages: { ...point.stages, played: undefined } },
    { stages: { ...point.stages, played: { count: 1, lastAtMs: 5001 } } },
  ];
  for (const flaw of flaws)
    assert.equal(normalizeTranslationProgress({ ...point, ...flaw }), null, JSON.stringify(flaw));
});

/**
 * A lower generation is in order only when its segment starts later, as 1001 does after 1000.
 */
const successors: [difference: object, after: boolean][] = [
  [{}, true],
  [{ elapsedMs: 5000 }, false],
  [{ generation: 2 }, false],
  [{ generation: 2, segmentStartElapsedMs: 1001 }, true],
  [{ segmentStartElapsedMs: 999 }, false],
];
for (const [difference, after] of successors)
  test(`the next point with ${JSON.stringify(difference)} is ${after ? 'in' : 'out of'} order`, () => {
    // The difference is spread last, so it can replace even the default 5001.
    const next = normalizeTranslationProgress({ ...point, elapsedMs: 5001, ...difference })!;
    assert.equal(isTranslationProgressAfter(normalizeTranslationProgress(point), next), after);
  });

test('a stored history is cut to 120 points before the damaged ones are dropped', () => {
  const dated = { ...point, observedAt: '2026-12-01T08:00:00.000Z' };
  // Of 130 points the last 120 stay, and the damaged one among them then goes, leaving 119.
  // Dropping it first would leave 120.
  const history = [...Array.from({ length: 129 }, () => dated), { ...point, observedAt: 'never' }];
  const timeline = normalizeTranslationProgressHistory({ history, firstAnomaly: dated });
  assert.equal(timeline?.history.length, 119);
  assert.equal(timeline.firstAnomaly, null);
  assert.equal(normalizeTranslationProgressHistory({ history: [point] }), null);
});
