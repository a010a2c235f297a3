// Keeps a sentence's texts bound to the provider unit that produced its audio.
import type { Lineup } from './lineup.ts';
import type { SentenceTextUpdate, TextFault } from './player-options.ts';
import type { IntegratedSentencePlan as Plan } from './sentence-plan.ts';
import { unitIdOf } from './sentence-text.ts';

/**
 * Returns true only if the texts were taken over. A refusal for a fault also ends the sentence's
 * voice; the other refusals leave its audio alone.
 */
export function updateTexts(lineup: Lineup, update: SentenceTextUpdate): boolean {
  const { streamingAudio } = lineup.settings;
  const plan = findTarget(lineup, unitIdOf(update));
  if (!plan?.isLive) return false;
  const fault = faultOf(plan, update);
  if (fault) {
    lineup.reportDrop(fault, plan.id);
    lineup.silence(plan, fault);
    lineup.requestSubtitleOnly();
    return false;
  }
  if (plan.text.isFrozen && !streamingAudio) {
    lineup.reportDrop('text-update-after-playback-start', plan.id);
    return false;
  }
  if (!plan.updateText(update)) return false;
  if (streamingAudio && plan === lineup.activePlan) lineup.present(plan);
  // A final text may be just what a waiting sentence needs to start.
  lineup.pump();
  return true;
}

/**
 * An unknown unit falls back to the sentence being received, which may not have its unit yet. A
 * late text for a retired unit must not: `faultOf` would see a foreign unit, and a sound sentence
 * would lose its voice.
 */
function findTarget(lineup: Lineup, textUnitId: string | null): Plan | null {
  const plan = textUnitId && lineup.planOfUnit(textUnitId);
  if (plan) return plan;
  const cameLate = textUnitId && lineup.isRetiredUnit(textUnitId);
  return cameLate || lineup.settings.streamingAudio ? null : lineup.receivingPlan;
}

function faultOf(plan: Plan, update: SentenceTextUpdate): TextFault | null {
  const textUnitId = unitIdOf(update);
  if (!textUnitId || typeof update.translationFinal !== 'boolean') return 'invalid-text-update';
  return plan.text.unitId && plan.text.unitId !== textUnitId ? 'cross-unit-text-update' : null;
}
