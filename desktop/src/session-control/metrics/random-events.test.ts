// Streams of valid and hostile events, in any order. Whatever a page sends, the same few promises must hold.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SessionMetricsSnapshot } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import { seededRandom, type Random } from '../../shared/testing/seeded-random.ts';
import { normalizePersistedSnapshot } from './restore.ts';
import { metricsRig } from './testing/metrics-rig.ts';
import { METRIC_TYPES, SAMPLE_EVENTS, WITNESS_LINKS } from './testing/sample-events.ts';

/**
 * SPOKEN and KEY are planted in the hostile values and later searched for in the snapshot's JSON.
 * The search builds a regular expression from them, so they must stay free of special characters.
 */
const SPOKEN = '这件衣服今天只要九十九';
const KEY = 'sk-planted0key';
const NUMBERS = [0, -0, -1, 1, 2, 0.5, 1.2, -45.675, 604_800_001, 999_999_999, 1e21, Number.NaN, Infinity, 10n];
const WORDS = ['', 'qwen', 'none', 'good', 'constructor', '__proto__', SPOKEN, KEY];
/**
 * The last object has a `toString` that is no function, so a rule that converts it to a string
 * throws. The bigint would make JSON.stringify throw if it reached a snapshot.
 */
const HOSTILE_VALUES = [...NUMBERS, ...WORDS, undefined, null, true, false, WORDS, { toString: 1, version: SPOKEN }];
const LINK_TYPES = METRIC_TYPES.filter((type) => type in WITNESS_LINKS);

function randomEvent(random: Random, sequence: number) {
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)]!;
  // Every second event is a link, or no chain would ever grow long.
  const type = pick(random(2) ? LINK_TYPES : METRIC_TYPES);
  // The copy keeps the shared samples intact, since the lines below overwrite members.
  const detail = { ...SAMPLE_EVENTS[type] };
  if ('connectionGeneration' in detail) detail.connectionGeneration = 1 + random(3);
  // Times grow with the sequence but can also fall back: event 10 may get 90 and event 11 only 22.
  for (const time of ['elapsedMs', 'observedAtMonotonicMs']) if (time in detail) detail[time] = sequence * random(10);
  // One detail in three gets at least one hostile value, and one in nine goes through the loop
  // twice or more.
  while (random(3) === 0) detail[pick([...Object.keys(detail), 'sourceText'])] = pick(HOSTILE_VALUES);
  return { type, detail };
}

/**
 * Leaves out the rest of the evidence boundary, because a refused event raises its counters and a
 * restored snapshot names another source and state.
 */
const figuresOf = ({ evidenceBoundary, ...figures }: SessionMetricsSnapshot) => ({
  ...figures,
  observedEventTypes: evidenceBoundary.observedEventTypes,
});

for (const provider of ['volcengine', 'qwen'])
  test(`in a ${provider} session a refused event leaves nothing, no text is kept, and a snapshot restores to itself`, () => {
    // The seed and the event number in each message are enough to replay a failure, as a seed
    // gives the same stream again.
    for (let seed = 1; seed <= 12; seed++) {
      const random = seededRandom(seed);
      const { metrics, clock, current } = metricsRig({ provider });
      let before = figuresOf(current());
      for (let sequence = 1; sequence <= 300; sequence++) {
        const { type, detail } = randomEvent(random, sequence);
        // The host's clock may also be set back.
        const at = new Date(clock.now() + sequence * 10 - random(25)).toISOString();
        // Events are 10 ms apart but shifted back by up to 24, so one can be dated 14 ms before
        // its predecessor.
        const accepted = metrics.recordEvent(type, detail, { at });
        const snapshot = current();
        const where = `seed ${seed}, event ${sequence}: ${type}`;
        if (!accepted) assert.deepEqual(figuresOf(snapshot), before, where);
        // The collector counts a rule that throws as a malformed event.
        assert.equal(snapshot.evidenceBoundary.malformedEventsIgnored, 0, where);
        before = figuresOf(snapshot);
        if (sequence % 20 !== 0) continue;

        const text = JSON.stringify(snapshot);
        assert.doesNotMatch(text, new RegExp(`${SPOKEN}|${KEY}`), where);
        // Restoring writes an evidenceClass of null where none was stored, so the expected value
        // needs the same member.
        const firstText = snapshot.firstText && { ...snapshot.firstText, evidenceClass: null };
        assert.deepEqual(figuresOf(normalizePersistedSnapshot(JSON.parse(text))!), { ...before, firstText });
      }
    }
  });
