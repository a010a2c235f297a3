// Keeps a sentence's texts bound to the provider unit that produced its audio.
import type { Lineup } from './lineup.ts';
import type { SentenceTextUpdate, TextFault } from './player-options.ts';
import { unitIdOf, type IntegratedSentencePlan as Plan } from './sentence-plan.ts';

export function updateTexts(lineup: Lineup, update: SentenceTextUpdate): boolean {
  const { streamingAudio } = lineup.settings;
  const plan = findTarget(lineup, unitIdOf(update));
  if (!plan?.isLive) return false;
  const fault = faultOf(plan, update);
  if (fault) {
    lineup.reportDrop(fault, plan.item.id);
    lineup.silence(plan, fault);
    lineup.requestSubtitleOnly();
    return false;
  }
  if (plan.subtitleFrozen && !streamingAudio) {
    lineup.reportDrop('text-update-after-playback-start', plan.item.id);
    return false;
  }
  if (!applyTexts(plan, update)) return false;
  if (streamingAudio && plan === lineup.activePlan) lineup.present(plan);
  lineup.pump();
  return true;
}

function findTarget(lineup: Lineup, textUnitId: string | null): Plan | null {
  const plan = textUnitId && lineup.planOfUnit(textUnitId);
  if (plan) return plan;
  const cameLate = textUnitId && lineup.retiredTextUnitIds.has(textUnitId);
  return cameLate || lineup.settings.streamingAudio ? null : lineup.receivingPlan;
}

function faultOf(plan: Plan, update: SentenceTextUpdate): TextFault | null {
  const textUnitId = unitIdOf(update);
  if (!textUnitId || typeof update.translationFinal !== 'boolean') return 'invalid-text-update';
  return plan.textUnitId && plan.textUnitId !== textUnitId ? 'cross-unit-text-update' : null;
}

/** A sentence without a unit takes one only together with a final text. */
function applyTexts(plan: Plan, update: SentenceTextUpdate): boolean {
  const translatedText = update.translatedText?.trim();
  const sourceText = update.sourceText?.trim();
  const isFinal = update.translationFinal && translatedText;
  if (!plan.textUnitId && !isFinal) return false;
  if (sourceText) plan.item = { ...plan.item, sourceText };
  if (translatedText && (isFinal || !plan.translationFinal)) plan.item = { ...plan.item, translatedText };
  if (isFinal) {
    plan.textUnitId = unitIdOf(update);
    plan.translationFinal = true;
    plan.closeTranslationGate();
  }
  return true;
}
