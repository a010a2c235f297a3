// What the sentences of a connection work with.
import type { ProviderLink } from '../connection/provider-link.ts';
import type { FirstLatencies } from '../diagnostics/first-latencies.ts';
import type { KeptSpeech } from '../hearing/kept-speech.ts';
import type { ProviderHearing } from '../hearing/provider-hearing.ts';
import type { OutputGate } from '../output/output-gate.ts';
import type { SubtitleOutput } from '../output/subtitle-output.ts';
import type { ProviderVoice } from '../output/voices/provider-voice.ts';
import type { SeparateVoice } from '../output/voices/separate-voice.ts';
import type { TranscriptAccumulator } from '../provider-events/transcript-accumulator.ts';
import type { SessionContext } from '../session-context.ts';
import type { ClauseRelease } from './clause-release.ts';
import type { CurrentUnit } from './current-unit.ts';

/**
 * A class names the members it works with by `Pick`, as `TranslationReach` does with `ctx`, `kept`
 * and `link`, and depends on no others. The members are readonly, but what they refer to goes on
 * changing.
 */
export interface StreamNeighbours {
  readonly ctx: SessionContext;
  readonly gate: OutputGate;
  readonly hearing: ProviderHearing;
  /**
   * `TranslationReach` searches its `buffer.unconfirmed` for a quiet moment, and falls back to 0
   * when that audio is gone.
   */
  readonly kept: KeptSpeech;
  readonly latencies: FirstLatencies;
  /**
   * `TranslationReach` and `UnreportedSpeech` read `lifecycle.speech` from it anew on each call
   * and keep no copy.
   */
  readonly link: ProviderLink;
  readonly providerVoice: ProviderVoice;
  readonly separateVoice: SeparateVoice;
  readonly subtitles: SubtitleOutput;
}

/** What a stream keeps for either provider. */
export interface StreamState {
  readonly accumulator: TranscriptAccumulator;
  readonly unit: CurrentUnit;
  readonly clauses: ClauseRelease;
}
