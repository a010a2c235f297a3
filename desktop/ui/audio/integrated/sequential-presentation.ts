// One sentence at a time, its subtitle first. Unless audio streams, a sentence also waits for its final text. No session uses
// this today: a live one presents directly.
import type { Lineup } from './lineup.ts';
import type { IntegratedSentencePlan as Plan } from './sentence-plan.ts';
import { Watchdog } from './watchdog.ts';

export function presentInSequence(lineup: Lineup): void {
  const lacksText = (plan: Plan) => !lineup.settings.streamingAudio && !plan.text.isFinal;
  for (const plan of lineup.plans) {
    if (plan.flags.responseDone && plan.hasPendingAudio && lacksText(plan)) openTranslationGate(lineup, plan);
  }
  for (const plan of lineup.plans) {
    if (!lineup.activePlan && plan.hasPendingAudio) {
      if (!lacksText(plan)) begin(lineup, plan);
      else if (plan.flags.acousticRecoverySealed) lineup.abort(plan, 'missing-translation-text');
    }
    if (plan === lineup.activePlan) lineup.audio.drain(plan);
    lineup.completeIfReady(plan);
    if (!plan.flags.completed) return;
  }
}

function begin(lineup: Lineup, plan: Plan): void {
  plan.text.freeze();
  if (lineup.present(plan) || lineup.settings.streamingAudio) return;
  plan.markScheduleFailed();
  lineup.abort(plan, 'subtitle-publish-failed');
  lineup.endPresentation(plan);
  lineup.requestSubtitleOnly();
}

function openTranslationGate(lineup: Lineup, plan: Plan): void {
  const { settings } = lineup;
  const watch = {
    silenceMs: settings.translationGateTimeoutMs,
    check: () => !expireTranslationGate(lineup, plan, settings.now()),
  };
  plan.openTranslationGate(() => new Watchdog(settings, watch));
}

/** Drops a sentence whose final text did not arrive in time, and returns true if it did so. */
export function expireTranslationGate(lineup: Lineup, plan: Plan, now: number): boolean {
  if (!plan.hasTranslationGateExpired(now)) return false;
  lineup.abort(plan, 'translation-safety-timeout');
  lineup.completeIfReady(plan);
  return true;
}
