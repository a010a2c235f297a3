// Hands a clause to the separate voice as cues that fit the overlay. Whatever the voice cannot take becomes a subtitle.
import { errorMessage } from '../../../../src/shared/errors.ts';
import { visualWidth } from '../../../audio/cues/cue-boundaries.ts';
import {
  alignSourceToCues,
  buildCuePlanEntries,
  planSynchronizedCues,
  SynchronizedSubtitlePlanningError,
} from '../../../audio/cues/cue-planner.ts';
import type { SpokenCue } from '../../../audio/split-tts/player-options.ts';
import { LIVE_NOTICES } from '../../../messages/live-notices.ts';
import type { ProviderLink } from '../../connection/provider-link.ts';
import type { SessionContext } from '../../session-context.ts';
import { outputActions, type OutputClause } from '../output-clause.ts';
import type { OutputGate } from '../output-gate.ts';
import type { SubtitleOutput } from '../subtitle-output.ts';
import { MAX_CUES } from './separate-voice-setup.ts';
import type { SeparateVoice } from './separate-voice.ts';

export interface ClauseSpeakers {
  readonly ctx: SessionContext;
  readonly gate: OutputGate;
  readonly link: ProviderLink;
  readonly separateVoice: SeparateVoice;
  readonly subtitles: SubtitleOutput;
}

/** Clauses reach the voice in the order of these calls: one that waits for room holds back the later ones. */
export function speakClause(parts: ClauseSpeakers, clause: OutputClause): void {
  const releasedAtMs = parts.separateVoice.noteReleased();
  void parts.gate.queueSpeech(() => speakInTurn(parts, clause, releasedAtMs));
}

async function speakInTurn(parts: ClauseSpeakers, clause: OutputClause, releasedAtMs: number): Promise<void> {
  const { ctx, gate, subtitles } = parts;
  const isCurrent = () => gate.letsThrough(clause.cueKey);
  if (!isCurrent()) return;
  const subtitleKey = await handOver(parts, clause, isCurrent, releasedAtMs).catch(() => {
    ctx.window.showWorkbenchMessage(LIVE_NOTICES.sentenceNotSpoken, 'error');
    return clause.unitId;
  });
  if (subtitleKey && isCurrent()) subtitles.publishSubtitleAfterLocalGate(clause, subtitleKey);
}

/** Resolves to null when the voice has taken the clause, else to the key of the subtitle that must stand in for it. */
async function handOver(
  parts: ClauseSpeakers,
  clause: OutputClause,
  isCurrent: () => boolean,
  releasedAtMs: number,
): Promise<string | null> {
  const { ctx, link, separateVoice } = parts;
  const { providerUnitId } = clause;
  const connectionGeneration = link.generation;
  const plan = planCues(ctx, clause);
  if (!plan) {
    for (const half of halvesOf(clause)) await speakInTurn(parts, half, releasedAtMs);
    return null;
  }
  const cues = plan.map((cue) => ({ ...cue, releasedAtMs }));
  let admitted;
  do {
    await separateVoice.whenSettled();
    const { player } = separateVoice;
    if (!player || separateVoice.unavailable) return clause.unitId;
    const stillValid = () => isCurrent() && player === separateVoice.player && !separateVoice.unavailable;
    admitted = await player
      .enqueueBatchWhenCapacityAvailable(cues, stillValid, clause.cueKey)
      .catch((error: unknown) => {
        ctx.events.record('tts.queue_enqueue_failed', { reason: errorMessage(error) || 'queue-unavailable' });
        return null;
      });
  } while (!admitted && separateVoice.returning);
  if (!admitted) return 'tts-queue-unavailable';

  ctx.events.record('translation.direct_to_tts', {
    provider: ctx.voiceProvider,
    observedAtMonotonicMs: ctx.now(),
    ...outputActions('split-tts'),
    synchronizedCueCount: cues.length,
  });
  ctx.recordTranscript({
    stage: 'split-tts-enqueued',
    sourceText: clause.source,
    translationText: clause.text,
    translationProviderUnitId: providerUnitId,
    localUnitId: clause.unitId,
    connectionGeneration,
  });
  return null;
}

/** A text without any place for a cut stays whole. */
function halvesOf(clause: OutputClause): OutputClause[] {
  const halves = buildCuePlanEntries(alignSourceToCues(clause.text, [1, 1]), clause.source);
  return halves.map(({ translatedText, sourceText }) => ({ ...clause, text: translatedText, source: sourceText }));
}

/**
 * Returns null for a clause that is too long for one plan. In a single cue, most of its subtitle would find no room, and its
 * voice would be cut off: the service gets only some seconds for each cue.
 */
function planCues({ events, settings }: SessionContext, clause: OutputClause): SpokenCue[] | null {
  const { text, source } = clause;
  try {
    const plan = planSynchronizedCues(text, source, { fontSize: settings.subtitleFontSize, maxCues: MAX_CUES });
    return plan.map(({ translatedText, sourceText }) => ({ text: translatedText, sourceText }));
  } catch (error) {
    if (!(error instanceof SynchronizedSubtitlePlanningError)) throw error;
    const { code: reasonCode, visualBudget, maxCues, requiredCues = null, blockedVisualUnits = null } = error;
    events.record('translation.synchronized_cue_planning_rejected', {
      reasonCode,
      visualBudget,
      maxCues,
      requiredCues,
      blockedVisualUnits,
    });
    // Nobody says so much in one breath. A provider that repeats itself without end would hold up every later sentence.
    const isRunaway = reasonCode === 'input-too-long';
    const isLong = !isRunaway && visualWidth(text) > (maxCues / 2) * visualBudget;
    return isLong && halvesOf(clause).length > 1 ? null : [{ text, sourceText: source }];
  }
}
