// The provider's side: a sentence opens, gets packets and closes. What breaks that order is dropped, never guessed at.
import { evaluateBacklog } from './backlog.ts';
import type { Lineup } from './lineup.ts';
import type { DropReason, IntegratedSentenceItem, TextUnit } from './player-options.ts';
import { IntegratedSentencePlan as Plan, unitIdOf, type PcmChunk } from './sentence-plan.ts';
import { expireTranslationGate } from './sequential-presentation.ts';
import { Watchdog } from './watchdog.ts';
import { Withholding } from './withholding.ts';

/** A sentence that was refused, and whose packets are therefore expected and dropped. */
interface IgnoredSentence {
  readonly itemId: string;
  readonly dropReason: DropReason;
  readonly watchdog: Watchdog;
}

type Drop = Parameters<Lineup['reportDrop']>;

export class Intake {
  readonly withholding: Withholding;
  /** Goes off for good with a drain or the stop. */
  accepting = true;
  readonly #lineup: Lineup;
  #ignored: IgnoredSentence | null = null;

  constructor(lineup: Lineup) {
    this.#lineup = lineup;
    this.withholding = new Withholding(lineup);
  }

  get ignoredSentenceOpen(): boolean {
    return this.#ignored !== null;
  }

  start(item: IntegratedSentenceItem, unit: TextUnit): boolean {
    const lineup = this.#lineup;
    if (!this.accepting) return false;
    if (lineup.receivingPlan || this.#ignored) return this.#refuseOverlap(item);
    if (this.withholding.textUnitIds.delete(unitIdOf(unit) ?? '')) {
      this.#ignore(item, 'translation-safety-blocked');
      return this.#drop('translation-safety-blocked', item.id);
    }
    if (lineup.subtitleOnlyRequested) {
      this.#ignore(item, 'subtitle-only-audio-packet');
      return this.#drop('subtitle-only-new-sentence', item.id);
    }
    if (lineup.plans.size >= lineup.settings.maxPendingSentencePlans) {
      this.#ignore(item, 'sentence-plan-capacity');
      return this.#failClosed('sentence-plan-capacity', item.id);
    }
    const watchdog: Watchdog = this.#watch(() => plan.isLive || plan.backlogDropped);
    const plan = new Plan(item, unit, watchdog);
    lineup.plans.add(plan);
    lineup.receivingPlan = plan;
    return true;
  }

  push(packet: PcmChunk): boolean {
    if (packet.samples.length === 0) return this.#drop('empty-packet', undefined, [packet]);
    if (!this.accepting) return false;
    if (!Number.isFinite(packet.sampleRate) || packet.sampleRate <= 0) return this.#refuseSampleRate(packet);
    if (this.#ignored) {
      const { dropReason, itemId, watchdog } = this.#ignored;
      this.#drop(dropReason, itemId, [packet]);
      this.#keepAlive(watchdog);
      return false;
    }
    const { receivingPlan: plan, activePlan, subtitleOnlyRequested } = this.#lineup;
    const drop = (reason: DropReason) => this.#drop(reason, plan?.item.id, [packet]);
    if (subtitleOnlyRequested && plan !== activePlan) return drop('subtitle-only-audio-packet');
    if (plan?.translationSafetyRejected) return drop('translation-safety-blocked');
    if (plan?.backlogDropped) {
      drop('severe-backlog-future-sentence');
      this.#keepAlive(plan.watchdog);
      return false;
    }
    return plan?.isLive ? this.#take(plan, packet) : this.#failClosed('orphan-audio-packet', undefined, [packet]);
  }

  finish(): boolean {
    const lineup = this.#lineup;
    const plan = lineup.receivingPlan;
    if (!this.accepting) return false;
    if (this.#ignored) {
      this.#closeIgnored();
      lineup.checkSubtitleOnlyReady();
      return false;
    }
    if (!plan) return this.#failClosed('orphan-sentence-done');
    plan.responseDone = true;
    plan.watchdog.clear();
    lineup.receivingPlan = null;
    if (plan.isLive && !plan.started && plan.pendingChunks.length === 0) {
      plan.abort();
      this.#failClosed('provider-done-without-audio', plan.item.id);
    }
    lineup.advance(plan);
    return plan.started && !plan.audioAborted;
  }

  /** True when a deadline has ended something. */
  tick(now: number): boolean {
    const lineup = this.#lineup;
    const ended = [this.#expireIgnored(now), this.#expireReceiving(now)];
    for (const plan of lineup.plans) ended.push(expireTranslationGate(lineup, plan, now));
    return ended.includes(true);
  }

  /** Expects nothing more of what the provider has begun. */
  reset(): void {
    this.#lineup.receivingPlan = null;
    this.#closeIgnored();
    this.withholding.textUnitIds.clear();
    for (const plan of this.#lineup.plans) plan.clearTimers();
  }

  #watch(worthWatching = () => true): Watchdog {
    const { settings } = this.#lineup;
    return new Watchdog(settings, {
      silenceMs: settings.sentenceDoneTimeoutMs,
      totalMs: settings.maxSentenceDurationMs,
      check: () => {
        this.tick(settings.now());
        return worthWatching();
      },
    });
  }

  #drop(...drop: Drop): false {
    this.#lineup.reportDrop(...drop);
    return false;
  }

  #failClosed(...drop: Drop): false {
    this.#lineup.reportDrop(...drop);
    this.#lineup.requestSubtitleOnly();
    return false;
  }

  #take(plan: Plan, packet: PcmChunk): boolean {
    plan.pendingChunks.push(packet);
    if (!this.#keepAlive(plan.watchdog)) return false;
    this.#lineup.pump();
    evaluateBacklog(this.#lineup);
    return !plan.audioAborted;
  }

  /** A packet that comes after the deadline but before its timer does not save the sentence. */
  #keepAlive(watchdog: Watchdog): boolean {
    const now = this.#lineup.settings.now();
    const expired = watchdog.hasExpired(now);
    if (expired) this.tick(now);
    else watchdog.feed(now);
    return !expired;
  }

  #refuseOverlap(item: IntegratedSentenceItem): false {
    const lineup = this.#lineup;
    const unfinished = lineup.receivingPlan;
    lineup.reportDrop('overlapping-sentence-start', unfinished?.item.id);
    if (unfinished) lineup.terminate(unfinished, 'overlapping-sentence-start');
    this.#ignore(item, 'overlapping-sentence-start');
    lineup.requestSubtitleOnly();
    return false;
  }

  #refuseSampleRate(packet: PcmChunk): false {
    const lineup = this.#lineup;
    if (lineup.receivingPlan?.isLive) lineup.failScheduling(lineup.receivingPlan, packet);
    else {
      lineup.reportDrop('webaudio-schedule-failed', undefined, [packet]);
      lineup.notify('onError', '厂商一体式声音采样率无效，已停止后续译音');
      lineup.requestSubtitleOnly();
    }
    return false;
  }

  #ignore({ id }: IntegratedSentenceItem, dropReason: DropReason): void {
    this.#closeIgnored();
    // A callback may have stopped the player meanwhile.
    if (this.accepting) this.#ignored = { itemId: id, dropReason, watchdog: this.#watch() };
  }

  #closeIgnored(): void {
    this.#ignored?.watchdog.clear();
    this.#ignored = null;
  }

  #expireIgnored(now: number): boolean {
    const ignored = this.#ignored;
    if (!ignored?.watchdog.hasExpired(now)) return false;
    this.#closeIgnored();
    this.#lineup.reportDrop('translation-safety-boundary-timeout', ignored.itemId);
    this.#lineup.checkSubtitleOnlyReady();
    return true;
  }

  #expireReceiving(now: number): boolean {
    const lineup = this.#lineup;
    const plan = lineup.receivingPlan;
    if (!plan?.watchdog.hasExpired(now)) return false;
    plan.timedOut = true;
    lineup.receivingPlan = null;
    lineup.reportDrop('provider-done-timeout', plan.item.id, plan.abort());
    lineup.terminate(plan, 'provider-done-timeout');
    lineup.requestSubtitleOnly();
    return true;
  }
}
