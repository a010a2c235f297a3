// What the host and the main page exchange in the soak, and the rules of its fixture.
import { asRecord, isCount } from '../values.ts';

/**
 * Describes a simulated run in both directions: the request carries the fixture as text with its
 * hash and a short summary, and the evidence comes back with the same run id and fixture hash
 * fields. validateFixture is the gate for unchecked fixture data and throws on the first rule that
 * fails. The constants hold the runtime, queue and path names.
 */
export const SOAK_RUNTIME = {
  rendererRuntime: 'packaged-renderer-bundle',
  queueImplementation: 'SynchronizedSpeechQueue',
} as const;
export const PRODUCTION_PATH = 'app/speech-core:SynchronizedSpeechQueue';

export type SoakOutcome = 'PASS' | 'FAIL';

export interface CandidateSoakFixture {
  readonly evidenceClass: 'simulated-candidate-soak-fixture';
  readonly simulated: true;
  readonly actualProviderCall: false;
  /** The length of one step of the run. */
  readonly tickMs: number;
  readonly interSentenceMs: number;
  readonly sentences: readonly { readonly id: string | number; readonly audioDurationMs: number }[];
}

export interface CandidateSoakRendererRequest {
  readonly schemaVersion: 2;
  readonly runId: string;
  readonly durationMs: number;
  readonly fixtureText: string;
  readonly fixtureSha256: string;
  readonly fixtureSummary: Pick<CandidateSoakFixture, 'tickMs' | 'interSentenceMs'> & {
    readonly sentenceCount: number;
  };
  readonly simulated: true;
  readonly actualProviderCall: false;
}

/** As far as the host reads it; the metrics are recorded as they come. */
export interface CandidateSoakRendererEvidence {
  readonly runId: string;
  readonly rendererRuntime: string;
  readonly queueImplementation: string;
  readonly productionPathExercised: readonly string[];
  /**
   * A plain boolean, unlike the literal `true` in the request, so the type alone does not
   * establish that the run was simulated.
   */
  readonly simulated: boolean;
  readonly actualProviderCall: boolean;
  readonly requestedDurationMs: number;
  readonly actualElapsedMs: number;
  readonly fixtureSha256: string;
  readonly checks: Readonly<Record<string, boolean>>;
  readonly metrics: object;
  readonly outcome: SoakOutcome;
}

export interface CandidateSoakReply {
  readonly outcome: SoakOutcome;
  readonly runId: string;
}

function isSentence(value: unknown): boolean {
  const { id, audioDurationMs } = asRecord(value);
  // Boolean(id) rules out an empty string and the number 0, which the type checks let through.
  const named = (typeof id === 'string' || typeof id === 'number') && Boolean(id);
  return named && isCount(audioDurationMs) && audioDurationMs > 0;
}

export function validateFixture(fixture: unknown): CandidateSoakFixture {
  const { evidenceClass, simulated, actualProviderCall, tickMs, interSentenceMs, sentences } = asRecord(fixture);
  const declared =
    evidenceClass === 'simulated-candidate-soak-fixture' && simulated === true && actualProviderCall === false;
  // The simulation flags are compared strictly, so a truthy value such as 1 or "true" does not
  // pass. A single sentence is refused too.
  if (!declared || !Array.isArray(sentences) || sentences.length < 2)
    throw new Error('候选包长稳只接受显式 simulated=true/actualProviderCall=false 夹具');
  // Both limits of the tick are inclusive, and the pause may not be shorter than one tick: with a
  // tick of 100, a pause of 100 passes and 99 throws.
  if (!isCount(tickMs) || tickMs < 10 || tickMs > 1000 || !isCount(interSentenceMs) || interSentenceMs < tickMs)
    throw new Error('候选包长稳夹具节拍非法');
  if (!sentences.every(isSentence)) throw new Error('候选包长稳夹具句子非法');
  // Returns the same object, not a copy, so extra fields stay on it and later changes to it are
  // not checked.
  return fixture as CandidateSoakFixture;
}
