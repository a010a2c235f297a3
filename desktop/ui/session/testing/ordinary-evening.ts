// One seeded sale on which nothing goes wrong: sentences, fluent speech, songs and pauses, on any road and kind of host. Says
// what it has cost the audience, and of what the seller was told for nothing.
import { seededRandom, type Random } from '../../../src/shared/testing/seeded-random.ts';
import { MUSIC, ROOM, sentencesOf, sourceOf, translationOf } from './numbered-sentences.ts';
import { platformTextRig, QWEN, ROADS, SessionRig } from './session-rig.ts';
import { LOUD_MUSIC, playSong, SONG } from './songs.ts';

/**
 * The least length of the sale: an action that begins just before the end is still finished.
 */
const SALE_MS = 12 * 60_000;

/**
 * Holds functions, so that each evening builds a fresh rig. The seed picks by position, so a new
 * or moved entry changes the road that a given seed takes.
 */
const roads: readonly (readonly [string, () => SessionRig])[] = [
  ...Object.entries(ROADS).map(([road, settings]) => [road, () => new SessionRig(settings)] as const),
  ['Qwen on the platform with a separate voice', platformTextRig],
  ['Qwen on the old host', () => onOldHost(new SessionRig(QWEN))],
  ['Qwen on the old host with a separate voice', () => onOldHost(platformTextRig())],
];

function onOldHost(rig: SessionRig): SessionRig {
  rig.provider.qwenHost = 'old';
  return rig;
}

/**
 * Each action ends before the next is drawn, so they never overlap. A changed order or number of
 * random draws gives known seeds another evening.
 */
const ACTIONS: readonly ((rig: SessionRig, random: Random) => Promise<unknown>)[] = [
  async (rig, random) => {
    // From 3 to 14 sentences, with gaps of 500 to 2900 ms.
    for (let left = 3 + random(12); left > 0; left--) {
      await rig.speak(600 + 100 * random(30));
      await rig.wait(500 + 100 * random(25));
    }
  },
  async (rig, random) => {
    await rig.speak(10_000 + random(200_000));
    await rig.wait(1500);
  },
  (rig, random) => playSong(rig, 10_000 + random(200_000), random(2) ? SONG : LOUD_MUSIC),
  (rig, random) => rig.wait(10_000 + random(200_000)),
  async (rig, random) => {
    // Music plays under all these sentences and the gaps between them. The quiet room must come
    // back at the end, or the music would run on into the next actions.
    rig.background = MUSIC;
    for (let left = 3 + random(12); left > 0; left--) {
      await rig.speak(600 + 100 * random(30));
      await rig.wait(1000 + 100 * random(40));
    }
    rig.background = ROOM;
  },
];

export interface OrdinaryEveningResult {
  readonly road: string;
  readonly sentences: number;
  /**
   * Counts the provider's translation sockets over the whole evening, so more than one is no
   * finding by itself.
   */
  readonly connections: number;
  readonly findings: readonly string[];
}

function findingsOf(rig: SessionRig): string[] {
  const findings: string[] = [];
  // Fluent speech can put several sentences into one row, so rows are split before they are
  // compared.
  const rows = sentencesOf(rig.rows.values());
  const saved = (kind: string) =>
    [...rig.transcript.values()].flatMap((entry) => (entry.kind === kind ? entry.text : []));
  // Joined, so a sentence divided between two entries is still found: 'Item 1 is' and 'on sale.'
  // make one match. The space is needed in English, while the Chinese has none.
  const [savedSources, savedTranslations] = [saved('source').join(''), saved('translation').join(' ')];
  // Two occurrences split the text into three pieces, which gives 2. Sentence 1 is not found
  // inside sentence 11, because the word after the number is part of the match.
  const timesIn = (text: string, part: string) => text.split(part).length - 1;
  const speaks = rig.plan.settings.outputMode === 'voice';
  const heard = rig.heardWhole;
  for (let sentence = 1; sentence <= rig.provider.latestSentence; sentence++) {
    const [source, text] = [sourceOf(sentence), translationOf(sentence)];
    // `shown` can only be 0 or 1, as a subtitle may stay through many overlays. The other counts
    // also reveal repeats. Without a voice there is no `heard` entry, so silence is no finding.
    const times = {
      listed: rows.filter((row) => row[0] === source && row[1] === text).length,
      saved: timesIn(savedTranslations, text),
      'saved in Chinese': timesIn(savedSources, source),
      shown: Number(rig.overlays.some(({ active, translation }) => active && translation?.includes(text))),
      ...(speaks && { heard: heard.filter((spoken) => spoken === sentence).length }),
    };
    for (const [what, count] of Object.entries(times))
      if (count !== 1) findings.push(`sentence ${sentence} is ${what} ${count} times`);
  }
  // Nothing goes wrong on such an evening, so any notice is a finding, told once however often it
  // appeared.
  for (const notice of new Set(rig.notices)) findings.push(`the seller reads: ${notice}`);
  // Counts attempts, so several tries in one outage raise the number.
  const outages = rig.recorded('provider.translation_reconnect_attempt').length;
  if (outages > 0) findings.push(`${outages} outages are told`);
  return findings;
}

export async function runOrdinaryEvening(seed: number): Promise<OrdinaryEveningResult> {
  // The road and all draws here come from the one seed, so a finding can be replayed with it.
  const random = seededRandom(seed);
  const [road, createRig] = roads[seed % roads.length]!;
  const rig = createRig();
  const { clock, provider } = rig;
  // From 500 to 1499 ms, set before the start so that it holds from the first sentence.
  provider.lagMs = 500 + random(1000);
  provider.tellsUnheard = random(2) ? 'error' : 'close';
  await rig.start();
  const untilMs = clock.now() + SALE_MS;
  while (clock.now() < untilMs) await ACTIONS[random(ACTIONS.length)]!(rig, random);
  // The findings are taken only after the stop, so what is saved or spoken during it still counts.
  await rig.stop();
  const sentences = provider.latestSentence;
  return { road, sentences, connections: provider.translationSockets.length, findings: findingsOf(rig) };
}
