// A piece of translation on its way to the audience.

export interface OutputClause {
  readonly text: string;
  /** Its share of the source sentence; may be empty. */
  readonly source: string;
  /** The session's own id of the sentence. */
  readonly unitId: string;
  readonly providerUnitId?: string;
  /** Names the sentence to the separate voice, so that Qwen can add its source later, or withdraw it. */
  readonly cueKey?: string;
}

/** No check of the content stands between the provider and the audience, so every clause passes. */
export function businessCheckDisposition(result: string, route: 'split-tts' | 'subtitle-only') {
  const passed = result === 'passed';
  return {
    operatorText: 'retain',
    publicSubtitle: 'publish',
    voice: route === 'subtitle-only' ? 'not-requested' : 'play',
    session: 'continue',
    riskDisposition: passed ? 'none' : 'record-only',
    riskRecordCode: passed ? 'business-check-passed' : `business-${result}`,
  } as const;
}

/** The disposition of a released clause, as the runtime events name it. */
export function outputActions(route: 'split-tts' | 'subtitle-only') {
  const { operatorText, publicSubtitle, voice, session } = businessCheckDisposition('passed', route);
  return {
    operatorTextAction: operatorText,
    publicSubtitleAction: publicSubtitle,
    voiceAction: voice,
    sessionAction: session,
  };
}

/** The name under which the separate voice knows the cues of one Qwen sentence. */
export function qwenCueKey(connectionGeneration: number, translationUnitId: string): string {
  return `qwen:${connectionGeneration}:${translationUnitId}`;
}

/** What all clauses of one Qwen sentence have in common. */
export const qwenClauseUnit = (connectionGeneration: number, translationUnitId: string) => ({
  unitId: `qwen-${translationUnitId}`,
  providerUnitId: translationUnitId,
  cueKey: qwenCueKey(connectionGeneration, translationUnitId),
});
