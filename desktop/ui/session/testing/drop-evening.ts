// One seeded evening in which the line drops one to three times, or the provider is in trouble, at any moment, and what that
// cost the audience.
import { seededRandom, type Random } from '../../../src/shared/testing/seeded-random.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { numberIn, sentenceOfVoice, sourceOf, translationOf } from './numbered-sentences.ts';
import { beginIncident } from './provider-incidents.ts';
import { VOICE_MS } from './scripted-provider.ts';
import { ROADS, SessionRig } from './session-rig.ts';

const INCIDENT_MS = 50_000;

const roads = Object.entries(ROADS);

class DropEvening {
  readonly rig: SessionRig;
  readonly random: Random;
  /** What was said, but for the sentences that a pause may drop. */
  readonly owed = new Set<number>();
  /** Those since the last pause: it ends the voice and the subtitles at once. */
  readonly owedToAudience = new Set<number>();
  #paused = false;
  #backlogHurries = false;

  constructor(seed: number) {
    this.random = seededRandom(seed);
    this.rig = new SessionRig(roads[seed % roads.length]![1]);
    const { provider } = this.rig;
    provider.lagMs = this.random(8) * 150;
    provider.frameGapMs = 1 + this.random(120);
    provider.endErrorMs = 100 * (this.random(4) - 1);
  }

  async run(): Promise<void> {
    const { rig, random } = this;
    await this.#start();
    // So old a connection is replaced in the next pause.
    if (random(6) === 0) await rig.passTime(237_000);
    if (random(6) === 0) return this.#sufferIncident();
    const sentences = 3 + random(5);
    const drops = Array.from({ length: 1 + random(3) }, () => random(sentences));
    for (let sentence = 0; sentence < sentences; sentence++) {
      for (const drop of drops) if (drop === sentence) rig.clock.setTimer(() => this.#drop(), random(3000));
      if (random(12) === 0) void rig.session.applySessionCorrection({ 特价: 'on offer' }).catch(() => {});
      if (random(12) === 0) await this.#pause();
      await this.#speak();
      await rig.wait(300 + 100 * random(random(2) ? 8 : 30));
    }
    await rig.stop();
  }

  /** The seller speaks fluently or rarely, and may stop in the middle of it. */
  async #sufferIncident(): Promise<void> {
    const { rig, random } = this;
    this.#backlogHurries = true;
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

  /** It may take the separate voice's line too, as when the seller's network is gone. */
  #drop(): void {
    const { provider, clock } = this.rig;
    const { translationSockets, voiceSockets } = provider;
    const lost = this.random(2) ? [translationSockets, voiceSockets] : [translationSockets];
    const outageMs = this.random(2) * this.random(this.random(4) ? 9000 : 60_000);
    provider.down.translation = true;
    provider.down.voice = lost.length > 1;
    for (const sockets of lost) {
      const live = sockets.filter(({ readyState }) => readyState < 2);
      const socket = live[this.random(live.length || 1)];
      const faults = [() => socket?.hangUp(), () => socket?.fail(), () => socket?.receive({ type: 'error' })];
      faults[this.random(faults.length)]!();
    }
    clock.setTimer(() => (provider.down.translation = provider.down.voice = false), outageMs);
  }

  async #pause(): Promise<void> {
    const { rig } = this;
    await rig.until(rig.session.pause());
    const saved = [...rig.rows.values()].map(([, translation]) => numberIn(translation));
    for (const sentence of this.owed) if (!saved.includes(sentence)) this.owed.delete(sentence);
    this.owedToAudience.clear();
    await rig.wait(100 * this.random(20));
    rig.provider.down.translation = rig.provider.down.voice = false;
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
    const rows = [...rig.rows.values()];
    const speaks = rig.plan.settings.outputMode === 'voice';
    for (const sentence of owed) {
      const [source, text] = [sourceOf(sentence), translationOf(sentence)];
      expect('is listed', sentence, rows.filter((row) => row[0] === source && row[1] === text).length);
      expect('is saved', sentence, translations.filter((entry) => entry.final && entry.text === text).length);
      if (!owedToAudience.has(sentence)) continue;
      const isHeard = this.#backlogHurries && rig.spoken.includes(sentence);
      if (speaks) expect('is heard', sentence, this.#timesHeard(sentence) || Number(isHeard));
      if (!rig.overlays.some(({ active, translation }) => active && translation?.includes(text)))
        findings.push(`sentence ${sentence} is never shown`);
    }
    if (rig.messages.includes(LIVE_NOTICES.sentenceRefused)) findings.push('a sentence was blamed');
    if (rows.length > new Set(rows.map(([, text]) => text)).size) findings.push('a row stands twice');
    const unfinished = translations.filter(({ final }) => !final);
    if (unfinished.length > 0 && !this.#paused)
      findings.push(`unfinished lines: ${unfinished.map(({ text }) => text).join(', ')}`);
    return findings;
  }

  /** How often it was heard to its end. A drop may cut it off before that. */
  #timesHeard(sentence: number): number {
    const heardMs = new Map<number, number>();
    for (const { stopped, samples, startAt, endAt } of this.rig.graphs.flatMap((graph) => graph.sources)) {
      const level = samples[samples.length >> 1]!;
      if (stopped || sentenceOfVoice(level) !== sentence) continue;
      heardMs.set(level, (heardMs.get(level) ?? 0) + 1000 * (endAt - startAt));
    }
    // Catching up shortens it a little.
    return [...heardMs.values()].reduce((times, durationMs) => times + Math.floor((1.1 * durationMs) / VOICE_MS), 0);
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
