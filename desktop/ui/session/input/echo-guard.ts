// Remembers the translated voice at the microphone's rate, to notice when the microphone hears it.
import { PcmChunker } from '../../audio/microphone/pcm-chunker.ts';
import { PlaybackEchoMonitor, type PlaybackEchoEvaluation } from '../../audio/microphone/playback-echo.ts';
import { StreamingResampler } from '../../audio/microphone/streaming-resampler.ts';
import { MICROPHONE_SAMPLE_RATE, pcm16ToFloat } from '../../audio/pcm16.ts';

export class EchoGuard {
  readonly #monitor = new PlaybackEchoMonitor();
  readonly #chunker = new PcmChunker();
  #resampler: StreamingResampler | null = null;

  rememberPlaybackForLoopback(pcm: Int16Array, sampleRate: number): void {
    for (const chunk of this.#chunker.push(this.#atMicrophoneRate(pcm, sampleRate)))
      this.#monitor.rememberPlayback(chunk);
  }

  evaluateMicrophone(chunk: Int16Array): PlaybackEchoEvaluation {
    return this.#monitor.evaluateMicrophone(chunk);
  }

  #atMicrophoneRate(pcm: Int16Array, sampleRate: number): Int16Array {
    if (sampleRate === MICROPHONE_SAMPLE_RATE) return pcm;
    if (this.#resampler?.inputRate !== sampleRate) this.#resampler = new StreamingResampler(sampleRate);
    return this.#resampler.pushMono(pcm16ToFloat(pcm));
  }
}
