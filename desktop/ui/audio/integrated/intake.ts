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
    if (lineup.receivingPlan || this.#ignored) {
      const unfinished = lineup.receivingPlan;
      lineup.reportDrop('overlapping-sentence-start', unfinished?.item.id);
      if (unfinished) lineup.terminate(unfinished, 'overlapping-sentence-start');
      this.#ignore(item, 'overlapping-sentence-start');
      lineup.requestSubtitleOnly();
    } else if (this.withholding.textUnitIds.delete(unitIdOf(unit) ?? '')) {
      this.#ignore(item, 'translation-safety-blocked');
      lineup.reportDrop('translation-safety-blocked', item.id);
    } else if (lineup.subtitleOnlyRequested) {
      this.#ignore(item, 'subtitle-only-audio-packet');
      lineup.reportDrop('subtitle-only-new-sentence', item.id);
    } else if (lineup.plans.size >= lineup.settings.maxPendingSentencePlans) {
      this.#ignore(item, 'sentence-plan-capacity');
      this.#failClosed('sentence-plan-capacity', item.id);
    } else {
      const plan: Plan = new Plan(
        item,
        unit,
        this.#watch(() => plan.isLive || plan.backlogDropped),
      );
      lineup.plans.add(plan);
      lineup.receivingPlan = plan;
      return true;
    }
    return false;
  }

  push(packet: PcmChunk): boolean {
    const lineup = this.#lineup;
    const plan = lineup.receivingPlan;
    const drop = (reason: DropReason, itemId?: string) => lineup.reportDrop(reason, itemId, [packet]);
    if (packet.samples.length === 0) drop('empty-packet');
    else if (!this.accepting) return false;
    else if (!(Number.isFinite(packet.sampleRate) && packet.sampleRate > 0)) this.#refuseSampleRate(packet);
    else if (this.#ignored) this.#discard(this.#ignored, packet);
    else if (lineup.subtitleOnlyRequested && plan !== lineup.activePlan)
      drop('subtitle-only-audio-packet', plan?.item.id);
    else if (plan?.translationSafetyRejected) drop('translation-safety-blocked', plan.item.id);
    else if (plan?.backlogDropped) {
      this.#discard(
        { itemId: plan.item.id, dropReason: 'severe-backlog-future-sentence', watchdog: plan.watchdog },
        packet,
      );
    } else if (!plan?.isLive) this.#failClosed('orphan-audio-packet', undefined, [packet]);
    else return this.#take(plan, packet);
    return false;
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
    if (!plan) {
      this.#failClosed('orphan-sentence-done');
      return false;
    }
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

  #failClosed(...drop: Parameters<Lineup['reportDrop']>): void {
    this.#lineup.reportDrop(...drop);
    this.#lineup.requestSubtitleOnly();
  }

  #take(plan: Plan, packet: PcmChunk): boolean {
    plan.pendingChunks.push(packet);
    if (!this.#keepAlive(plan.watchdog)) return false;
    this.#lineup.pump();
    evaluateBacklog(this.#lineup);
    return !plan.audioAborted;
  }

  #discard({ itemId, dropReason, watchdog }: IgnoredSentence, packet: PcmChunk): void {
    this.#lineup.reportDrop(dropReason, itemId, [packet]);
    this.#keepAlive(watchdog);
  }

  /** A packet that comes after the deadline but before its timer does not save the sentence. */
  #keepAlive(watchdog: Watchdog): boolean {
    const now = this.#lineup.settings.now();
    const expired = watchdog.hasExpired(now);
    if (expired) this.tick(now);
    else watchdog.feed(now);
    return !expired;
  }

  #refuseSampleRate(packet: PcmChunk): void {
    const lineup = this.#lineup;
    if (lineup.receivingPlan?.isLive) return lineup.failScheduling(lineup.receivingPlan, packet);
    lineup.reportDrop('webaudio-schedule-failed', undefined, [packet]);
    lineup.notify('onError', '厂商一体式声音采样率无效，已停止后续译音');
    lineup.requestSubtitleOnly();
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
