// One seeded evening of speech, faults, corrections, pauses and a stop, with the rules that must hold after every one.
import assert from 'node:assert/strict';
import { seededRandom, type Random } from '../../../src/shared/testing/seeded-random.ts';
import { START_CANCELLED } from '../session-context.ts';
import { apart, MUSIC, numberIn, ROOM, rowsOf, sentencesOf } from './numbered-sentences.ts';
import { beginIncident } from './provider-incidents.ts';
import { QWEN, ROADS, SessionRig } from './session-rig.ts';

const STEPS = 9;
const INCIDENT_MS = 50_000;

/** The sentences that have a row, in the order of the rows. */
const translatedIn = ({ rows }: SessionRig) =>
  sentencesOf(rows.values()).map(([, translation]) => numberIn(translation));

class Evening {
  readonly rig: SessionRig;
  readonly random: Random;
  /** Sentences that must reach the history: all that were said, but those that a pause or a hard stop may drop. */
  readonly owed = new Set<number>();

  constructor(seed: number) {
    const roads = Object.values(ROADS);
    const road = roads[seed % roads.length]!;
    this.rig = new SessionRig(road);
    this.random = seededRandom(seed);
    const { provider } = this.rig;
    provider.qwenHost = seed % 3 === 0 ? 'old' : 'workspace';
    // When the line drops, all that Qwen's own voice has said of an open answer is heard again.
    provider.joinsSentences = road !== QWEN;
    provider.lagMs = this.random(2) * 700;
  }

  async speak(): Promise<void> {
    this.owed.add(await this.rig.speak(400));
  }

  /** May strike a socket in any state: opening, ready, or about to take over. */
  strike(): void {
    const { translationSockets } = this.rig.provider;
    const live = translationSockets.filter(({ readyState }) => readyState < 2);
    const socket = live[this.random(live.length || 1)];
    const faults = [
      () => socket?.hangUp(),
      () => socket?.fail(),
      () => socket?.receive({ type: 'error' }),
      () => socket?.receive('{'),
    ];
    faults[this.random(faults.length)]!();
  }

  async drop(end: () => Promise<unknown>): Promise<void> {
    await this.rig.until(end());
    await this.rig.assertReleased();
    for (const sentence of this.owed) if (!translatedIn(this.rig).includes(sentence)) this.owed.delete(sentence);
  }
}

const ACTIONS: readonly ((evening: Evening) => unknown)[] = [
  (evening) => evening.speak(),
  (evening) => evening.speak(),
  (evening) => evening.speak(),
  (evening) => evening.strike(),
  async (evening) => {
    await evening.speak();
    evening.strike();
    await evening.rig.speak(200, { goesOn: true });
  },
  ({ rig }) => (rig.provider.down.translation = !rig.provider.down.translation),
  ({ rig }) => {
    rig.provider.down.voice = !rig.provider.down.voice;
    if (rig.provider.voiceSockets.at(-1)?.isOpen) rig.provider.voiceSockets.at(-1)?.hangUp();
  },
  ({ rig }) => {
    const voice = rig.provider.voiceSockets.at(-1);
    if (voice?.isOpen) voice.hangUp();
  },
  ({ rig }) => (rig.background = rig.background === ROOM ? MUSIC : ROOM),
  // Whether a correction is refused is up to the session.
  ({ rig }) => void rig.session.applySessionCorrection({ 特价: 'on offer' }).catch(() => {}),
  ({ rig }) => rig.microphones.at(-1)?.emit('ended'),
  ({ rig, random }) => beginIncident(rig.provider, random, INCIDENT_MS),
  async (evening) => {
    const { rig, random } = evening;
    await evening.drop(() => rig.session.pause());
    rig.provider.down.translation = false;
    if (random(2)) {
      const cancelled = rig.begin().catch((error: Error) => assert.equal(error.message, START_CANCELLED));
      await rig.clock.advance(random(260));
      await evening.drop(() => Promise.all([rig.session.stop(), cancelled]));
    }
    await rig.start();
  },
];

function assertSound({ rig, owed }: Evening): void {
  const translated = translatedIn(rig);
  const finals = [...rig.transcript.values()].filter(({ kind, final }) => final && kind === 'translation');
  assert.deepEqual(
    translated,
    [...new Set(translated)].toSorted((a, b) => a - b),
    'twice, or out of order',
  );
  assert.deepEqual(sentencesOf(rig.rows.values()), rowsOf(...translated), 'rows');
  assert.deepEqual(
    finals.flatMap(({ text }) => apart(text).map(numberIn)),
    translated,
    'saved transcript',
  );
  assert.deepEqual(
    [...owed].filter((n) => !translated.includes(n)),
    [],
    'lost sentences',
  );
  const { spoken } = rig;
  assert.deepEqual(
    spoken,
    translated.filter((n) => spoken.includes(n)),
    'spoken twice or out of order',
  );
}

/** Returns the number of sentences that were translated. */
export async function runRandomSchedule(seed: number): Promise<number> {
  const evening = new Evening(seed);
  const { rig, random } = evening;
  try {
    await rig.start();
    for (let step = 0; step < STEPS; step++) {
      await ACTIONS[random(ACTIONS.length)]!(evening);
      await rig.wait(100 * random(9) + 100);
    }
    rig.provider.down.translation = false;
    if (random(4)) await rig.stop();
    else {
      const stopped = rig.session.stop();
      await rig.clock.advance(random(30));
      await evening.drop(() => (random(2) ? rig.session.stop() : (evening.strike(), stopped)));
    }
    assertSound(evening);
    return rig.rows.size;
  } catch (cause) {
    throw new Error(`The schedule with the seed ${seed} failed`, { cause });
  }
}
