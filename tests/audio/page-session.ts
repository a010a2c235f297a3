// In a test's page: a live session on the browser's real microphone, audio graph and sockets.
import type { GatewayConnection } from '../../desktop/src/shared/providers/provider-types.ts';
import { systemTimers } from '../../desktop/src/shared/timers.ts';
import type { BlockListener, MicrophoneCapture } from '../../desktop/ui/audio/microphone/microphone-capture.ts';
import type { LiveAudioGraph } from '../../desktop/ui/audio/playback/audio-graph.ts';
import { browserMedia } from '../../desktop/ui/session/browser-media.ts';
import type { SessionPlan } from '../../desktop/ui/session/session-context.ts';
import type { SessionHost, SessionPorts } from '../../desktop/ui/session/session-ports.ts';
import { SessionNotes } from '../../desktop/ui/session/testing/session-notes.ts';

export interface SessionOrder {
  readonly plan: SessionPlan;
  readonly gateway: GatewayConnection;
  readonly outputLabel: string;
}

const now = () => performance.now();

export class PageSession extends SessionNotes {
  /** Sees each audio graph before the session does. */
  prepareGraph: (graph: LiveAudioGraph) => unknown = () => {};
  /** Replaces members of the host that only takes notes. */
  hostCalls: Partial<SessionHost> = {};
  /** Takes the session's listener, and returns the one that hears the microphone in its place. */
  overhear = (listener: BlockListener, _capture: MicrophoneCapture): BlockListener => listener;

  static async prepare({ plan, gateway, outputLabel }: SessionOrder): Promise<PageSession> {
    const devices = await navigator.mediaDevices.enumerateDevices();
    const output = devices.find(({ kind, label }) => kind === 'audiooutput' && label === outputLabel)!;
    const prepared = new PageSession({ ...plan, settings: { ...plan.settings, outputDeviceId: output.deviceId } });
    prepared.facts.bootstrapReply.directGateway = gateway;
    return prepared;
  }

  get ports(): SessionPorts {
    return {
      host: { ...this.host(now), ...this.hostCalls },
      window: this.window(),
      media: {
        ...browserMedia,
        createAudioGraph: (latency) => {
          const graph = browserMedia.createAudioGraph(latency);
          this.prepareGraph(graph);
          return graph;
        },
        captureMicrophone: async (...microphone) => {
          const capture = await browserMedia.captureMicrophone(...microphone);
          return { ...capture, listen: (listener) => capture.listen(this.overhear(listener, capture)) };
        },
      },
      timers: systemTimers,
      now,
    };
  }
}
