// The probe of Seed TTS. The service may accept a connection and still not speak, so only received audio counts as
// success.
import { randomUUID } from 'node:crypto';
import type { Credentials, VolcengineConfig } from '../../../shared/providers/provider-types.ts';
import { monotonicMs } from '../../provider-socket.ts';
import { seedTtsFor, type SeedTtsOptions, type TtsClient } from '../seed-tts.ts';
import { markProbeFailureObservation, wasObserved } from './probe-failures.ts';
import type { PhaseResult } from './probe-phase.ts';

/** One for every target that Seed TTS has a voice for. */
const greetings = new Map([
  ['en', 'Ready.'],
  ['pt', 'Olá.'],
  ['es', 'Hola.'],
  ['ja', 'こんにちは。'],
  ['id', 'Halo.'],
  ['de', 'Hallo.'],
  ['fr', 'Bonjour.'],
]);

/**
 * Adds what only a synthesis can report. Of audioVerified and testAudioVerified exactly one is
 * true, depending on whether the client was real or injected.
 */
export interface SeedTtsPhaseResult extends PhaseResult {
  readonly testAudioVerified: boolean;
  readonly audioBytes: number;
  readonly probeKind: 'minimal-synthesis-pcm-verification';
}

/** Returns the number of audio bytes received. */
async function greet(ttsClient: TtsClient, text: string): Promise<number> {
  let countedBytes = 0;
  // Counts the bytes as the chunks arrive and keeps none of the audio.
  const onAudio = (pcm: Buffer) => void (countedBytes += pcm.length);
  await ttsClient.connect();
  const result = await ttsClient.synthesize({ text, speedRatio: 1, requestId: randomUUID(), onAudio });
  // Either count is enough. If the callback saw 0 bytes and the client reports 4,800, the result
  // is 4,800; only 0 from both means that the service did not speak.
  const audioBytes = Math.max(countedBytes, result.audioBytes);
  if (audioBytes === 0) throw new Error('Seed TTS returned no PCM audio during the preflight probe');
  // Reached only after success. When a step above throws, probeVolcengineTts aborts the client
  // instead.
  await ttsClient.close();
  return audioBytes;
}

export async function probeVolcengineTts(
  config: VolcengineConfig,
  credentials: Credentials,
  targetLanguage: string,
  options: Pick<SeedTtsOptions, 'createTtsClient' | 'socketFactory' | 'logger' | 'timers' | 'now'> = {},
): Promise<SeedTtsPhaseResult> {
  const greeting = greetings.get(targetLanguage);
  if (!greeting) throw new Error('火山引擎独立发声当前不支持该目标语言');
  const { now = monotonicMs } = options;
  // Decides all the evidence below. With an injected client the synthesis may succeed, but it is
  // recorded as test audio.
  const real = !options.createTtsClient;
  let frameArrived = false;
  // Remembers that the provider sent something, so that a later failure can still count as
  // observed.
  const onProviderFrame = () => void (frameArrived = true);
  const { ttsClient } = seedTtsFor({ ...options, config, credentials, targetLanguage, onProviderFrame });
  // The measured time covers connecting, speaking the greeting and closing.
  const startedAt = now();
  try {
    const audioBytes = await greet(ttsClient, greeting);
    return {
      ok: true,
      latencyMs: now() - startedAt,
      actualProviderCall: real,
      audioVerified: real,
      testAudioVerified: !real,
      evidenceClass: real ? 'real-provider-minimal-synthesis' : 'injected-test-client',
      providerResponseObserved: real,
      audioBytes,
      probeKind: 'minimal-synthesis-pcm-verification',
    };
  } catch (error) {
    ttsClient.abort('seed_tts_probe_failed');
    // Either sign will do: a frame that arrived, or an error that already carries the mark. For an
    // injected client neither counts.
    throw markProbeFailureObservation(error, real && (frameArrived || wasObserved(error)));
  }
}
