// The owners of a session's state. Each names the others that it talks to, and calls none of them while it is built.
import { AudioUpload } from './connection/audio-upload.ts';
import { ConnectionHandoff } from './connection/connection-handoff.ts';
import { ConnectionRecovery } from './connection/connection-recovery.ts';
import { ProviderConnector } from './connection/provider-connector.ts';
import { ProviderLink } from './connection/provider-link.ts';
import { FirstLatencies } from './diagnostics/first-latencies.ts';
import { TranslationHealth } from './diagnostics/translation-health.ts';
import { TranslationProgress } from './diagnostics/translation-progress.ts';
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

export type Parts<Name extends keyof SessionParts> = Pick<SessionParts, 'ctx' | Name>;

export class SessionParts {
  readonly ctx: SessionContext;
  readonly ending = new SessionEnding();
  readonly gate: OutputGate;
  readonly input = new InputStopLifecycle();
  readonly echo = new EchoGuard();
  readonly latencies: FirstLatencies;
  readonly link: ProviderLink;
  readonly output: AudioOutput;
  readonly progress: TranslationProgress;
  readonly subtitles: SubtitleOutput;
  readonly upload: AudioUpload;
  readonly analysis: InputAnalysis;
  readonly providerVoice: ProviderVoice;
  readonly separateVoice: SeparateVoice;
  readonly readiness: SessionReadiness;
  readonly router: MessageRouter;
  readonly connector: ProviderConnector;
  readonly recovery: ConnectionRecovery;
  readonly handoff: ConnectionHandoff;
  readonly chunks: ChunkHandler;
  readonly health: TranslationHealth;
  readonly microphone: MicrophoneInput;
  readonly microphoneRecovery: MicrophoneRecovery;
  readonly stopper: SessionStop;
  readonly onConnectionFault = (rapidCloses?: number) => this.recovery.sealAndRecover(rapidCloses);
  readonly onMicrophoneFault = () => void this.microphoneRecovery.begin();
  readonly onReadinessChanged = () => this.readiness.render();

  constructor(ctx: SessionContext) {
    this.ctx = ctx;
    this.gate = new OutputGate(ctx.timers);
    this.latencies = new FirstLatencies(ctx);
    this.link = new ProviderLink(this);
    this.output = new AudioOutput(this);
    this.progress = new TranslationProgress(this);
    this.subtitles = new SubtitleOutput(this);
    this.upload = new AudioUpload(this);
    this.analysis = new InputAnalysis(this);
    this.providerVoice = new ProviderVoice(this);
    this.separateVoice = new SeparateVoice(this);
    this.readiness = new SessionReadiness(this);
    this.router = new MessageRouter(this);
    this.connector = new ProviderConnector(this);
    this.recovery = new ConnectionRecovery(this);
    this.handoff = new ConnectionHandoff(this);
    this.chunks = new ChunkHandler(this);
    this.health = new TranslationHealth(this);
    this.microphone = new MicrophoneInput(this);
    this.microphoneRecovery = new MicrophoneRecovery(this);
    this.stopper = new SessionStop(this);
  }
}
