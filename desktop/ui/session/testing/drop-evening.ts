// One seeded evening in which the line drops one to three times, or the provider is in trouble, at any moment, and what that
// cost the audience.
import { VOICE_AWAY_CODE } from '../../../src/shared/providers/realtime-events.ts';
import { seededRandom, type Random } from '../../../src/shared/testing/seeded-random.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { apart, MUSIC, numberIn, sentencesOf, sourceOf, translationOf } from './numbered-sentences.ts';
import { beginIncident } from './provider-incidents.ts';
import { VOICE_MS } from './qwen-turn.ts';
import { platformTextRig, ROADS, SessionRig } from './session-rig.ts';

const INCIDENT_MS = 50_000;
/** A text that the separate voice refuses twice is never heard, so no error may blame one. */
const LINE_ERROR = { type: 'error', error: { code: VOICE_AWAY_CODE } };

const roads: readonly (readonly [string, () => SessionRig])[] = [
  ...Object.entries(ROADS).map(([road, settings]) => [road, () => new SessionRig(settings)] as const),
  ['Qwen on the platform with a separate voice', platformTextRig],
];

class DropEvening {
  readonly rig: SessionRig;
  readonly random: Random;
  /** What was said, but for the sentences that a pause may drop. */
  readonly owed = new Set<number>();
  /** Those since the last pause: it ends the voice and the subtitles at once. */
  readonly owedToAudience = new Set<number>();
  #paused = false;
  /** The separate voice was away for so long that subtitles may have stood in for it. */
  #voiceAway = false;
  #backlogHurries = false;

  constructor(seed: number) {
    this.random = seededRandom(seed);
    this.rig = roads[seed % roads.length]![1]();
    const { provider } = this.rig;
    provider.qwenHost = seed % 3 === 0 ? 'old' : 'workspace';
    provider.lagMs = this.random(8) * 150;
    provider.frameGapMs = 1 + this.random(120);
    provider.endErrorMs = 100 * (this.random(4) - 1);
    provider.sourceLagMs = this.random(2) * this.random(2000);
    provider.reportsEnds = this.random(4) > 0;
    // The end is then told by the pause that the session has asked for.
    if (!provider.reportsEnds) provider.pauseMs = 800;
    // When the line drops, all that was heard of an open answer of Qwen is heard again. And where Qwen does not tell the end
    // of an answer, a pause in it may pass for that.
    provider.joinsSentences = provider.reportsEnds && !this.#speaks;
    // The voice of a fast seller falls behind.
    provider.separateVoiceMs = 400 + 200 * this.random(8);
  }

  async run(): Promise<void> {
    const { rig, random } = this;
    await this.#start();
    // So old a connection is replaced in the next pause.
    if (random(6) === 0) await rig.passTime(237_000);
    if (random(6) === 0) return this.#sufferIncident();
    const sentences = 3 + random(5);
    // Where nobody tells the end of the last sentence, that can come again after a second drop.
    const { reportsEnds, endErrorMs } = rig.provider;
    const drops = Array.from({ length: reportsEnds ? 1 + random(3) : 1 }, () => random(sentences));
    // An end that the provider reports too early is corrected only by a detector that knows the room and hears no music.
    const isLate = endErrorMs >= 0;
    if (random(3) === 0 && isLate) rig.background = MUSIC;
    for (let sentence = 0; sentence < sentences; sentence++) {
      for (const drop of drops) if (drop === sentence) rig.clock.setTimer(() => this.#drop(), random(3000));
      if (random(12) === 0) void rig.session.applySessionCorrection({ 特价: 'on offer' }).catch(() => {});
      if (random(12) === 0) await this.#pause();
      if (random(12) === 0 && isLate) rig.microphones.at(-1)!.emit('ended');
      if (random(12) === 0) this.#unplugOutput();
      await this.#speak();
      await rig.wait(300 + 100 * random(random(2) ? 8 : 30));
    }
    await rig.stop();
  }

  /** The seller speaks fluently or rarely, and may stop in the middle of it. */
  async #sufferIncident(): Promise<void> {
    const { rig, random } = this;
    this.#backlogHurries = true;
    // A stop gives the voice only some seconds, and nobody could tell which speech a provider has missed that reports no ends.
    Object.assign(rig.provider, { separateVoiceMs: VOICE_MS, reportsEnds: true });
    const longestPauseMs = random(2) ? 2500 : 20_000;
    const untilMs = rig.clock.now() + 10_000 + random(100_000);
    rig.clock.setTimer(() => beginIncident(rig.provider, random, INCIDENT_MS), random(10_000));
    while (rig.clock.now() < untilMs) {
      await this.#speak();
      await rig.wait(600 + random(longestPauseMs));
    }
    await rig.stop();
  }

  async #speak(): Promise<void> {
    const sentence = await this.rig.speak(400 + 100 * this.random(12));
    this.owed.add(sentence);
    this.owedToAudience.add(sentence);
  }

  #unplugOutput(): void {
    const { rig } = this;
    rig.outputMissing = true;
    rig.graphs.findLast(({ state }) => state === 'running')?.loseDevice();
    rig.clock.setTimer(() => (rig.outputMissing = false), this.random(10_000));
  }

  #drop(): void {
    const voice = this.rig.provider.voiceSockets.at(-1);
    if (!voice || this.random(2)) return this.#dropTranslation();
    const faults = [() => voice.hangUp(), () => voice.receive(LINE_ERROR)];
    faults[this.random(faults.length)]!();
  }

  /** It may take the separate voice's line too, as when the seller's network is gone. */
  #dropTranslation(): void {
    const { provider, clock } = this.rig;
    const { translationSockets, voiceSockets } = provider;
    const lost = this.random(2) ? [translationSockets, voiceSockets] : [translationSockets];
    const outageMs = this.random(2) * this.random(this.random(4) ? 9000 : 60_000);
    provider.down.translation = true;
    provider.down.voice = lost.length > 1;
    this.#voiceAway ||= provider.down.voice && voiceSockets.length > 0 && outageMs > 3000;
    for (const sockets of lost) {
      const live = sockets.filter(({ readyState }) => readyState < 2);
      const socket = live[this.random(live.length || 1)];
      const faults = [() => socket?.hangUp(), () => socket?.fail(), () => socket?.receive(LINE_ERROR)];
      faults[this.random(faults.length)]!();
    }
    clock.setTimer(() => (provider.down.translation = provider.down.voice = false), outageMs);
  }

  async #pause(): Promise<void> {
    const { rig } = this;
    await rig.until(rig.session.pause());
    const saved = sentencesOf(rig.rows.values()).map(([, translation]) => numberIn(translation));
    for (const sentence of this.owed) if (!saved.includes(sentence)) this.owed.delete(sentence);
    this.owedToAudience.clear();
    await rig.wait(100 * this.random(20));
    rig.provider.down.translation = rig.provider.down.voice = rig.outputMissing = false;
    this.#paused = true;
    await this.#start();
  }

  /** The seller speaks only when told so. */
  async #start(): Promise<void> {
    await this.rig.start();
    while (this.rig.shown.microphone !== '可以开始讲话') await this.rig.wait(100);
  }

  /** An empty list when every sentence was saved, spoken and shown once. */
  findings(): string[] {
    const { rig, owed, owedToAudience } = this;
    const findings: string[] = [];
    const expect = (what: string, sentence: number, times: number, expected = 1) =>
      times !== expected && findings.push(`sentence ${sentence} ${what} ${times} times`);
    const translations = [...rig.transcript.values()].filter(({ kind }) => kind === 'translation');
    const saved = translations.flatMap(({ final, text }) => (final ? apart(text) : []));
    const sourceTexts = [...rig.transcript.values()].flatMap(({ kind, text }) =>
      kind === 'source' ? apart(text) : [],
    );
    const rows = sentencesOf(rig.rows.values());
    const heard = rig.heardWhole;
    for (const sentence of owed) {
      const text = translationOf(sentence);
      const sources = [sourceOf(sentence), ...(rig.provider.sourceLagMs > 0 ? [''] : [])];
      expect('is listed', sentence, rows.filter((row) => sources.includes(row[0]) && row[1] === text).length);
      expect('is saved', sentence, saved.filter((sentence) => sentence === text).length);
      const savedSources = sourceTexts.filter((saved) => saved === sourceOf(sentence)).length;
      if (savedSources > 0 || rows.some(([source]) => source === sourceOf(sentence)))
        expect('is saved in Chinese', sentence, savedSources);
      if (!owedToAudience.has(sentence)) continue;
      const isHeard = this.#backlogHurries && rig.spoken.includes(sentence);
      const timesHeard = heard.filter((spoken) => spoken === sentence).length || Number(isHeard);
      if (this.#speaks && (timesHeard > 0 || !this.#voiceAway)) expect('is heard', sentence, timesHeard);
      if (this.#firstShown(sentence) < 0) findings.push(`sentence ${sentence} is never shown`);
    }
    const shown = [...owedToAudience].toSorted((a, b) => this.#firstShown(a) - this.#firstShown(b));
    for (const [what, order] of Object.entries({ heard, shown }))
      if (order.some((sentence, at) => sentence < order[at - 1]!))
        findings.push(`${what} in the order ${order.join(', ')}`);
    if (rig.messages.includes(LIVE_NOTICES.sentenceRefused.running)) findings.push('a sentence was blamed');
    if (rows.length > new Set(rows.map(([, text]) => text)).size) findings.push('a row stands twice');
    const unfinished = translations.filter(({ final }) => !final);
    if (unfinished.length > 0 && !this.#paused)
      findings.push(`unfinished lines: ${unfinished.map(({ text }) => text).join(', ')}`);
    return findings;
  }

  get #speaks(): boolean {
    return this.rig.plan.settings.outputMode === 'voice';
  }

  #firstShown(sentence: number): number {
    const text = translationOf(sentence);
    return this.rig.overlays.findIndex(({ active, translation }) => active && translation?.includes(text));
  }
}

export interface DropEveningResult {
  readonly road: string;
  readonly sentences: number;
  readonly findings: readonly string[];
}

export async function runDropEvening(seed: number): Promise<DropEveningResult> {
  const evening = new DropEvening(seed);
  const road = roads[seed % roads.length]![0];
  try {
    await evening.run();
  } catch (cause) {
    throw new Error(`The evening with the seed ${seed} failed`, { cause });
  }
  return { road, sentences: evening.owed.size, findings: evening.findings() };
}
