// A page whose session hears a whole speech at once, so that its voice has a backlog however busy the machine is.
import { decodeBase64Pcm16, MICROPHONE_SAMPLE_RATE, pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import { PageSession, type SessionOrder } from '../page-session.ts';

/** One subtitle, and the audio that was scheduled and that ended while it was shown. */
interface ShownSubtitle {
  readonly text: string;
  readonly itemId?: string;
  readonly shownAtMs: number;
  samples: number;
  unendedChunks: number;
}

const subtitles: ShownSubtitle[] = [];
let live: PageSession;

function noteSubtitles(): void {
  const { updateOverlay } = live.ports.host;
  live.hostCalls = {
    updateOverlay(request) {
      const { translation: text, itemId } = request;
      if (text) subtitles.push({ text, itemId, shownAtMs: performance.now(), samples: 0, unendedChunks: 0 });
      return updateOverlay(request);
    },
  };
  live.prepareGraph = (graph) => {
    const createSource = graph.createBufferSource.bind(graph);
    graph.createBufferSource = () => {
      const source = createSource();
      const start = source.start.bind(source);
      source.start = (when, offset) => {
        // With an offset it goes on where another graph has left it.
        if (offset === undefined) {
          subtitles.at(-1)!.samples += (source.buffer as AudioBuffer).length;
          subtitles.at(-1)!.unendedChunks++;
        }
        start(when, offset);
      };
      source.addEventListener('ended', () => subtitles.at(-1)!.unendedChunks--);
      return source;
    };
  };
}

/** `speech` is Base64 of 16 kHz audio. */
export async function speak(order: SessionOrder, speech: string): Promise<void> {
  live = await PageSession.prepare(order);
  noteSubtitles();
  const heard = Promise.withResolvers<(samples: Float32Array) => void>();
  live.overhear = (listener, { sampleRate }) => {
    const step = MICROPHONE_SAMPLE_RATE / sampleRate;
    heard.resolve((samples) => {
      const length = samples.length / step;
      listener([Float32Array.from({ length }, (_, index) => samples[Math.floor(index * step)]!)], 0);
    });
    // The session needs blocks, but nothing of the microphone itself.
    return () => listener([], 0);
  };
  await live.begin();
  (await heard.promise)(pcm16ToFloat(decodeBase64Pcm16(speech)));
}

/** The provider's voice reports each sentence's end; the separate voice clears the overlay after its last cue. */
export function hasSpoken(translations: readonly string[]): boolean {
  if (live.recorded('provider.integrated_audio_sentence_done').length === translations.length) return true;
  return live.overlays.at(-1)?.active === false && translations.at(-1)!.endsWith(subtitles.at(-1)?.text ?? '\n');
}

export async function stop() {
  await live.session.stop();
  return { subtitles, events: live.events };
}
