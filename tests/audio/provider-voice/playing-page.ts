// A page that uploads speech for translation and plays the provider's own voice into a chosen output.
import { newEventId } from '../../../desktop/src/shared/identifiers.ts';
import type {
  QwenTranslationEvent,
  TranslationClientEvent,
} from '../../../desktop/src/shared/providers/realtime-events.ts';
import { sleep } from '../../../desktop/src/shared/timers.ts';
import { IntegratedSentencePlayer } from '../../../desktop/ui/audio/integrated/integrated-sentence-player.ts';
import type {
  IntegratedAudioDrop,
  SentenceOutcome,
  TimeStretchReport,
} from '../../../desktop/ui/audio/integrated/player-options.ts';
import { decodeBase64Pcm16 } from '../../../desktop/ui/audio/pcm16.ts';
import type { AudioGraph } from '../../../desktop/ui/audio/playback/audio-graph.ts';
import { liveProviderVoice } from '../../../desktop/ui/audio/testing/provider-voice-settings.ts';
import { outputNamed } from '../voices/output-device.ts';

export interface TranslationOrder {
  readonly url: string;
  readonly outputLabel: string;
  /** Chunks of Base64, uploaded all at once. */
  readonly speech: readonly string[];
}

const VOICE_RATE = 24_000;

const sessionUpdate: TranslationClientEvent = {
  type: 'session.update',
  session: {
    modalities: ['text', 'audio'],
    sample_rate: 16_000,
    input_audio_format: 'pcm',
    output_audio_format: 'pcm',
    turn_detection: { type: 'server_vad' },
    input_audio_transcription: { model: 'qwen3-asr-flash-realtime', language: 'zh' },
    translation: { language: 'en' },
  },
};

/** Settles when the provider has sent everything. */
function translate({ url, speech }: TranslationOrder, player: IntegratedSentencePlayer): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const socket = new WebSocket(url);
  const send = (request: TranslationClientEvent) => socket.send(JSON.stringify({ ...request, event_id: newEventId() }));
  const translations = new Map<string | undefined, string>();

  // Drives the session by the provider's answers: the settings go out after session.created, and
  // the speech follows after session.updated, with session.finish behind the last chunk. Audio
  // deltas reach the player without an id, so the started, delta and done events of one sentence
  // must arrive before those of the next.
  function receive(answer: QwenTranslationEvent): unknown {
    switch (answer.type) {
      case 'session.created':
        return send(sessionUpdate);
      case 'session.updated':
        for (const audio of speech) send({ type: 'input_audio_buffer.append', audio });
        return send({ type: 'session.finish' });
      case 'response.audio_transcript.done':
        return translations.set(answer.item_id, answer.transcript);
      case 'response.audio.started': {
        // The transcript must have come before the audio starts, because the lookup is made once,
        // here, and startSentence takes the text with it.
        const texts = { translatedText: translations.get(answer.item_id)!, sourceText: '' };
        return player.startSentence({ id: answer.item_id!, ...texts, createdAtMs: performance.now() }, answer.item_id);
      }
      case 'response.audio.delta':
        return player.pushPcm(decodeBase64Pcm16(answer.delta), VOICE_RATE);
      case 'response.audio.done':
        return player.finishSentence();
      case 'session.finished':
        return resolve();
      default:
        return undefined;
    }
  }

  socket.onmessage = ({ data }: MessageEvent<string>) => receive(JSON.parse(data) as QwenTranslationEvent);
  // A close rejects whatever its code is. After session.finished the promise is already resolved,
  // so a later close changes nothing.
  socket.onclose = ({ code, reason }) => reject(new Error(`The socket closed early: ${code} ${reason}`));
  return promise;
}

/**
 * Plays the whole order and reports what the player did with it. The callbacks fill the lists
 * while translate runs and while the queue plays out, so the result is complete only after both.
 */
export async function play(order: TranslationOrder) {
  const graph: AudioGraph = new AudioContext({ latencyHint: 'interactive' });
  // The output is chosen before the socket opens, so no sound can start on the default device.
  await graph.setSinkId!(await outputNamed(order.outputLabel));
  const subtitles: { text: string; shownAtMs: number }[] = [];
  const stretches: TimeStretchReport[] = [];
  const outcomes: SentenceOutcome[] = [];
  const drops: IntegratedAudioDrop[] = [];
  let longestQueueMs = 0;
  const player: IntegratedSentencePlayer = new IntegratedSentencePlayer(
    {
      // An absent item clears the page and leaves no entry in the list.
      onSubtitle(item) {
        document.body.textContent = item?.translatedText ?? '';
        if (item) subtitles.push({ text: item.translatedText, shownAtMs: performance.now() });
      },
      // Keeps the maximum: queues of 400, 900 and 600 ms give 900. The callback reads player, so
      // it can run only after the constructor has returned.
      onAudioScheduled: () => (longestQueueMs = Math.max(longestQueueMs, player.queuedAudioMs())),
      onTimeStretch: (stretch) => stretches.push(stretch),
      onSentenceDone: (outcome) => outcomes.push(outcome),
      onDrop: (drop) => drops.push(drop),
    },
    { ...liveProviderVoice, audioContext: graph, audioDestination: graph.destination },
  );
  await translate(order, player);
  // The provider can have sent everything while sound is still queued, so the player is asked
  // every 50 ms until it is idle.
  while (!player.isNaturallyIdle()) await sleep(50);
  return { subtitles, stretches, outcomes, drops, longestQueueMs };
}
