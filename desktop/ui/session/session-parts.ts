// The owners of a session's state. Each is made after those that it calls, and calls none of them while it is made.
import { AudioUpload } from './connection/audio-upload.ts';
import { ConnectionHandoff } from './connection/connection-handoff.ts';
import { ConnectionRecovery } from './connection/connection-recovery.ts';
import type { OnConnectionFault } from './connection/fault-notices.ts';
import { ProviderConnector } from './connection/provider-connector.ts';
import { ProviderLink } from './connection/provider-link.ts';
import { FirstLatencies } from './diagnostics/first-latencies.ts';
import { TranslationHealth } from './diagnostics/translation-health.ts';
import { TranslationProgress } from './diagnostics/translation-progress.ts';
import { KeptSpeech } from './hearing/kept-speech.ts';
import { ProviderHearing } from './hearing/provider-hearing.ts';
import { ChunkHandler } from './input/chunk-handler.ts';
import { EchoGuard } from './input/echo-guard.ts';
import { InputAnalysis } from './input/input-analysis.ts';
import { InputStopLifecycle } from './input/input-stop-lifecycle.ts';
import { MicrophoneInput } from './input/microphone-input.ts';
import { MicrophoneRecovery } from './input/microphone-recovery.ts';
import { AudioOutput } from './output/audio-output.ts';
import { OutputGate } from './output/output-gate.ts';
import { SubtitleOutput } from './output/subtitle-output.ts';
import { ProviderVoice } from './output/voices/provider-voice.ts';
import { SeparateVoice } from './output/voices/separate-voice.ts';
import { MessageRouter } from './sentences/message-router.ts';
import type { SessionContext } from './session-context.ts';
import { SessionReadiness } from './start/session-readiness.ts';
import { SessionEnding } from './stop/session-ending.ts';
import { SessionStop } from './stop/session-stop.ts';

/**
 * Inferred from the object returned below, so a part becomes reachable for `standingFault`, the
 * start and the other readers only once it is listed there.
 */
export type SessionParts = ReturnType<typeof createSessionParts>;

/**
 * The lines below stand in dependency order. Each `const` can be read only after its own line has
 * run, so moving a constructor above one of its arguments throws a ReferenceError at once. Parts
 * that are given the same name share one instance, and so its state.
 */
export function createSessionParts(ctx: SessionContext) {
  // The only calls from a part to a later one.
  const onConnectionFault: OnConnectionFault = (reported) => recovery.sealAndRecover(reported);
  // These arrows look up `recovery`, `microphoneRecovery` and `readiness` when they are called,
  // not when they are defined. That allows the cycle, but a constructor that called one of them
  // before its target's line had run would throw.
  const onConnectionSpent = (): void => recovery.renew();
  // The result of `begin` is dropped, so the part that reports the fault does not wait for the
  // microphone's recovery.
  const onMicrophoneFault = (): void => void microphoneRecovery.begin();
  // `SessionReadiness` takes the separate voice as an argument, so the voice can reach it only
  // through this callback.
  const onReadinessChanged = (): void => readiness.render();

  const ending = new SessionEnding();
  const gate = new OutputGate(ctx.timers);
  const input = new InputStopLifecycle();
  const latencies = new FirstLatencies(ctx);
  // Parts hold this object rather than a socket. What they read through it, such as `usable`,
  // `generation` or `socket`, is therefore the state at the moment of reading, also after a
  // reconnection.
  const link = new ProviderLink({ ctx, gate });
  const echo = new EchoGuard(ctx, link);
  const output = new AudioOutput({ ctx, ending });
  const progress = new TranslationProgress({ ctx, gate, link, output });
  const subtitles = new SubtitleOutput({ ctx, gate, link, progress });
  // Hearing, upload and router must all get this one instance, or they would work on different
  // kept speech. The silence is read from `ctx` once, here.
  const kept = new KeptSpeech(ctx.requestedSilenceMs);
  // Two ways back to the connection: a fault leads to `recovery.sealAndRecover`, a spent
  // connection to `recovery.renew`.
  const hearing = new ProviderHearing({ ctx, ending, kept, link, onConnectionFault, onConnectionSpent });
  const upload = new AudioUpload({ ctx, ending, hearing, input, kept, link, onConnectionFault, progress });
  const analysis = new InputAnalysis({ ctx, ending, hearing, input, latencies, link, onMicrophoneFault, progress });
  const providerVoice = new ProviderVoice({ ctx, echo, latencies, link, output, progress, subtitles });
  const separateVoice = new SeparateVoice({
    ctx,
    echo,
    ending,
    gate,
    latencies,
    link,
    onReadinessChanged,
    output,
    progress,
    subtitles,
  });
  const readiness = new SessionReadiness({ ctx, ending, input, link, separateVoice });
  const router = new MessageRouter({
    ctx,
    ending,
    gate,
    hearing,
    kept,
    latencies,
    link,
    onConnectionFault,
    progress,
    providerVoice,
    separateVoice,
    subtitles,
  });
  const connector = new ProviderConnector({ ctx, ending, gate, hearing, link, onConnectionFault, readiness, router });
  // From here on the two connection callbacks have their target. The connector comes first because
  // recovery is given it, while the connector reports back only through `onConnectionFault`.
  const recovery = new ConnectionRecovery({
    ctx,
    connector,
    ending,
    gate,
    hearing,
    input,
    link,
    readiness,
    router,
    separateVoice,
    upload,
  });
  const handoff = new ConnectionHandoff({ ctx, connector, ending, hearing, link, providerVoice, router });
  const chunks = new ChunkHandler({ ctx, analysis, connector, echo, handoff, link, progress, upload });
  const health = new TranslationHealth({ ctx, gate, handoff, link, output, progress, providerVoice, separateVoice });
  const microphone = new MicrophoneInput({ ctx, analysis, chunks, echo, ending, input, onMicrophoneFault, output });
  // The target of `onMicrophoneFault`. It needs the finished `microphone`, which itself was given
  // that callback, so neither could be made first without the arrow.
  const microphoneRecovery = new MicrophoneRecovery({ ctx, analysis, ending, input, microphone, readiness, upload });
  // Made last, since it is given nearly all the others and none of them is given it.
  const stopper = new SessionStop({
    ctx,
    analysis,
    chunks,
    connector,
    ending,
    gate,
    health,
    hearing,
    input,
    latencies,
    link,
    microphone,
    microphoneRecovery,
    output,
    progress,
    providerVoice,
    recovery,
    router,
    separateVoice,
    subtitles,
    upload,
  });

  // `input`, `latencies`, `echo`, `kept`, `analysis` and `chunks` are left out: they can be
  // reached only by the parts that were given them above.
  return {
    ctx,
    ending,
    gate,
    hearing,
    link,
    output,
    progress,
    upload,
    providerVoice,
    separateVoice,
    subtitles,
    readiness,
    router,
    connector,
    recovery,
    handoff,
    health,
    microphone,
    microphoneRecovery,
    stopper,
  };
}
