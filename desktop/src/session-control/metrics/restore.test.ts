/*
 * Checks what normalizePersistedSnapshot refuses, keeps and drops when a stored snapshot is old or
 * was edited. Two baselines come from one rig: `empty` is taken before the events are sent and
 * `full` after one of each type, so that order matters. Most tests lay a small difference over
 * `full` and look at a single part of the result. The others compare the result with `empty`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlainRecord } from '../../shared/values.ts';
import { normalizePersistedSnapshot } from './restore.ts';
import { metricsRig } from './testing/metrics-rig.ts';
import { METRIC_TYPES } from './testing/sample-events.ts';

const rig = metricsRig();
const empty = rig.current();
for (const type of METRIC_TYPES) rig.send(type);
const full = rig.current();

/**
 * The spread is shallow, so a difference replaces a whole member. To change one audio field, a
 * test has to spread `full.audio` as well.
 */
const restore = (difference: PlainRecord) => normalizePersistedSnapshot({ ...full, ...difference });

test('a snapshot without a known version, a session or a start is refused', () => {
  // Version 10 is one above the newest, so this list has to change when the schema version is
  // raised. The string '9' shows that a version is not converted, and 121 characters are too long
  // for an id.
  const flaws = [
    ...[10, 0, '9', 8.5].map((schemaVersion) => ({ schemaVersion })),
    ...['two words', 'x'.repeat(121)].map((sessionId) => ({ sessionId })),
    { startedAt: 'room 1' },
  ];
  for (const flaw of flaws) assert.equal(restore(flaw), null, JSON.stringify(flaw));
});

// The provider and the output mode are expected as null because the old snapshot names neither,
// whereas the rig's session has them.
test('the barest old snapshot restores like a session in which nothing happened', () => {
  const { sessionId, startedAt } = empty;
  const { evidenceBoundary, ...restored } = normalizePersistedSnapshot({ schemaVersion: 1, sessionId, startedAt })!;
  const { evidenceBoundary: _live, ...nothing } = empty;
  assert.deepEqual(restored, { ...nothing, provider: null, outputMode: null });
  assert.partialDeepStrictEqual(evidenceBoundary, {
    source: 'main_process_structured_events_recovered_from_local_checkpoint',
    collectorState: 'recovered-incomplete',
    restoredSourceSchemaVersion: 1,
  });
});

const legacyText = { firstText: { ...full.firstText, measurementStart: 'first_detected_speech' } };
/**
 * Changes the ready generation alone, so that it no longer agrees with the records of the chain.
 */
const otherReady = { audio: { ...full.audio, providerSessionReadyGeneration: 2 } };
const lateResponse = { audio: { ...full.audio, firstProviderPostIngressResponseAt: '2027-01-01T00:00:00.000Z' } };
const observed = (observedEventTypes: unknown[]) => ({ evidenceBoundary: { observedEventTypes } });

/**
 * Rows with the same difference and two versions show where a rule begins: a legacy start is kept
 * in version 4 and dropped in version 5. `kept` means only that the part is not null.
 */
const parts: [what: string, difference: PlainRecord, part: keyof typeof full, kept: boolean][] = [
  ['a legacy start in version 4', { schemaVersion: 4, ...legacyText }, 'firstText', true],
  ['a legacy start in version 5', { schemaVersion: 5, ...legacyText }, 'firstText', false],
  [
    'a packet without a real call',
    { firstProviderAudioPacket: { ...full.firstProviderAudioPacket, actualProviderCall: false } },
    'firstProviderAudioPacket',
    false,
  ],
  ['a freeze in version 8', { schemaVersion: 8 }, 'blindTestSegmentFreeze', false],
  ['a freeze of another session', { sessionId: 'another' }, 'blindTestSegmentFreeze', false],
  ['a broken chain in version 8', { schemaVersion: 8, ...otherReady }, 'providerActualDial', true],
  ['a broken chain', otherReady, 'providerActualDial', false],
  ['a broken chain', otherReady, 'providerTranslationSocketCloseRequested', false],
  ['a broken chain', otherReady, 'providerIngressWhileOutputGateClosed', true],
  [
    'a late response in version 8',
    { schemaVersion: 8, ...lateResponse },
    'providerTranslationSocketCloseRequested',
    false,
  ],
  ['a prefixed type', observed([7, 'renderer.session.renderer_stop_requested']), 'rendererStopRequested', true],
  [
    'a type beyond the 200th',
    observed([...Array.from({ length: 200 }, () => 'other'), 'session.renderer_stop_requested']),
    'rendererStopRequested',
    false,
  ],
];
for (const [what, difference, part, kept] of parts)
  test(`with ${what}, ${part} is ${kept ? 'kept' : 'dropped'}`, () =>
    assert.equal(restore(difference)![part] !== null, kept));

test('an edited file cannot bring in a text or an impossible figure', () => {
  // Two observations of at most 7 can total 14, so a total of 15 is impossible and the whole
  // figure goes. In the audio, the valid count for `stopping` survives its bad neighbours.
  const { audio, preSpeech } = restore({
    audio: { note: '九十九', clippingWarnings: -1, integratedDropReasonCounts: { 九十九: 1, stopping: 2 } },
    preSpeech: { productReferenceCandidateCount: { observations: 2, total: 15, max: 7 } },
  })!;
  assert.deepEqual(audio, { ...empty.audio, integratedDropReasonCounts: { stopping: 2 } });
  assert.deepEqual(preSpeech, empty.preSpeech);
});
