// Receives the provider's sentences: a start, packets, an end. Anything that breaks this order is dropped.
import { evaluateBacklog } from './backlog.ts';
import type { Lineup } from './lineup.ts';
import type { DropReason, IntegratedSentenceItem, TextUnit } from './player-options.ts';
import { IntegratedSentencePlan as Plan } from './sentence-plan.ts';
import { unitIdOf } from './sentence-text.ts';
import type { PcmChunk } from './sentence-track.ts';
import { expireTranslationGate } from './sequential-presentation.ts';
import { Watchdog } from './watchdog.ts';
import { Withholding } from './withholding.ts';

/** A sentence that was refused, and whose packets are therefore expected and dropped. */
interface IgnoredSentence {
  readonly itemId: string;
  /**
   * Reported for each of its packets. It can differ from the reason given for the start, as it
   * does after subtitles only.
   */
  readonly dropReason: DropReason;
  readonly watchdog: Watchdog;
}

type Drop = Parameters<Lineup['reportDrop']>;

/**
 * Opens a sentence only when neither the lineup's receiving plan nor an ignored sentence is open,
 * since packets and ends go to whichever of the two there is. Its own state is that ignored
 * sentence, the withheld ones and whether it still accepts input; the plans are kept in the
 * lineup.
 */
export class Intake {
  readonly withholding: Withholding;
  readonly #lineup: Lineup;
  #accepting = true;
  #ignored: IgnoredSentence | null = null;

  constructor(lineup: Lineup) {
    this.#lineup = lineup;
    this.withholding = new Withholding(lineup);
  }

  get ignoredSentenceOpen(): boolean {
    return this.#ignored !== null;
  }

  /**
   * The order of the checks is overlap, withheld, subtitles only, capacity. A withheld sentence is
   * merely skipped and the voice goes on, while an overlap or a full lineup ends it.
   */
  start(item: IntegratedSentenceItem, unit: TextUnit): boolean {
    const lineup = this.#lineup;
    if (!this.#accepting) return false;
    if (lineup.receivingPlan || this.#ignored) return this.#refuseOverlap(item);
    if (this.withholding.takeWithheld(unitIdOf(unit) ?? '')) {
      // Ignoring the sentence makes its packets and its end expected; otherwise they would count
      // as orphans and end the voice.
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
    // The closure reads a plan that is created on the next line, so the watchdog must not run its
    // check while it is being built. A sentence dropped for backlog stays watched, because its
    // packets may still come in.
    const watchdog: Watchdog = this.#watch(() => plan.isLive || plan.flags.backlogDropped);
    const plan = new Plan(item, unit, watchdog);
    lineup.startReceiving(plan);
    return true;
  }

  push(packet: PcmChunk): boolean {
    if (packet.samples.length === 0) return this.#drop('empty-packet', undefined, [packet]);
    if (!this.#accepting) return false;
    if (!Number.isFinite(packet.sampleRate) || packet.sampleRate <= 0) return this.#refuseSampleRate(packet);
    if (this.#ignored) {
      const { dropReason, itemId, watchdog } = this.#ignored;
      this.#drop(dropReason, itemId, [packet]);
      this.#keepAlive(watchdog);
      return false;
    }
    const { receivingPlan: plan, activePlan, subtitleOnlyRequested } = this.#lineup;
    const drop = (reason: DropReason) => this.#drop(reason, plan?.id, [packet]);
    if (subtitleOnlyRequested && plan !== activePlan) return drop('subtitle-only-audio-packet');
    if (plan?.flags.translationSafetyRejected) return drop('translation-safety-blocked');
    if (plan?.flags.backlogDropped) {
      // The rest of the sentence is thrown away, but each packet still extends the deadline, so
      // that the proper end can arrive.
      drop('severe-backlog-future-sentence');
      this.#keepAlive(plan.watchdog);
      return false;
    }
    return plan?.isLive ? this.#take(plan, packet) : this.#failClosed('orphan-audio-packet', undefined, [packet]);
  }

  finish(): boolean {
    const lineup = this.#lineup;
    const plan = lineup.receivingPlan;
    if (!this.#accepting) return false;
    if (this.#ignored) {
      this.#closeIgnored();
      lineup.checkSubtitleOnlyReady();
      return false;
    }
    if (!plan) return this.#failClosed('orphan-sentence-done');
    plan.finishResponse();
    lineup.endReceiving();
    // A live sentence with nothing started and nothing waiting has no sound to give, so its end
    // requests subtitles only.
    if (plan.isLive && !plan.started && !plan.hasPendingAudio) {
      plan.abort();
      this.#failClosed('provider-done-without-audio', plan.id);
    }
    lineup.advance(plan);
    return plan.started && !plan.flags.audioAborted;
  }

  /** Returns true when a deadline has passed and a sentence was dropped. */
  tick(now: number): boolean {
    const lineup = this.#lineup;
    // The results are gathered in an array rather than joined by a logical or, so one expired
    // deadline does not keep the others from being checked.
    const ended = [this.#expireIgnored(now), this.#expireReceiving(now)];
    for (const plan of lineup.plans) ended.push(expireTranslationGate(lineup, plan, now));
    return ended.includes(true);
  }

  /** Stops waiting for the sentences that the provider has begun. */
  reset(): void {
    this.#lineup.endReceiving();
    this.#closeIgnored();
    this.withholding.clear();
    for (const plan of this.#lineup.plans) plan.clearTimers();
  }

  /** Accepts no sentence and no packet from now on. */
  close(): void {
    this.#accepting = false;
  }

  #watch(keepWatching = () => true): Watchdog {
    const { settings } = this.#lineup;
    return new Watchdog(settings, {
      silenceMs: settings.sentenceDoneTimeoutMs,
      check: () => {
        this.tick(settings.now());
        return keepWatching();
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
    // Queued before the deadline is checked, so that a late packet is included in what a drop
    // reports.
    plan.track.enqueue(packet);
    if (!this.#keepAlive(plan.watchdog)) return false;
    this.#lineup.pump();
    evaluateBacklog(this.#lineup);
    // Read last, because pumping or the backlog check may have aborted this very sentence.
    return !plan.flags.audioAborted;
  }

  /** A packet that comes after the deadline but before its timer does not save the sentence. */
  #keepAlive(watchdog: Watchdog): boolean {
    const now = this.#lineup.settings.now();
    // Feeding first would move the deadline and hide that it was missed. With a timeout of 15,000
    // ms, a packet exactly 15,000 ms after the last one is too late.
    const expired = watchdog.hasExpired(now);
    if (expired) this.tick(now);
    else watchdog.feed(now);
    return !expired;
  }

  /**
   * When the open sentence was itself an ignored one, there is no plan to terminate, and only the
   * new sentence is refused.
   */
  #refuseOverlap(item: IntegratedSentenceItem): false {
    const lineup = this.#lineup;
    const unfinished = lineup.receivingPlan;
    lineup.reportDrop('overlapping-sentence-start', unfinished?.id);
    if (unfinished) lineup.terminate(unfinished, 'overlapping-sentence-start');
    this.#ignore(item, 'overlapping-sentence-start');
    lineup.requestSubtitleOnly();
    return false;
  }

  #refuseSampleRate(packet: PcmChunk): false {
    const lineup = this.#lineup;
    // A bad rate inside a live sentence fails that sentence; elsewhere there is only the drop, the
    // error and the request for subtitles only.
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
    if (this.#accepting) this.#ignored = { itemId: id, dropReason, watchdog: this.#watch() };
  }

  #closeIgnored(): void {
    this.#ignored?.watchdog.clear();
    this.#ignored = null;
  }

  #expireIgnored(now: number): boolean {
    const ignored = this.#ignored;
    if (!ignored?.watchdog.hasExpired(now)) return false;
    // Closed before the report, so a callback that ticks again finds nothing left to expire.
    this.#closeIgnored();
    this.#lineup.reportDrop('translation-safety-boundary-timeout', ignored.itemId);
    this.#lineup.checkSubtitleOnlyReady();
    return true;
  }

  #expireReceiving(now: number): boolean {
    const lineup = this.#lineup;
    const plan = lineup.receivingPlan;
    if (!plan?.watchdog.hasExpired(now)) return false;
    if (lineup.settings.streamingAudio) {
      // Here each packet's sentence is known, so neither its rest nor the next one can be heard under a wrong text.
      this.finish();
      return true;
    }
    // Without streaming, a missing end is a failure: what timeOut returns goes into the report,
    // the sentence is terminated and subtitles only is requested.
    lineup.endReceiving();
    lineup.reportDrop('provider-done-timeout', plan.id, plan.timeOut());
    lineup.terminate(plan, 'provider-done-timeout');
    lineup.requestSubtitleOnly();
    return true;
  }
}
