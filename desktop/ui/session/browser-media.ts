// A session's microphone, audio graphs and sockets in a real page.
import { TTS_SAMPLE_RATE } from '../../src/shared/providers/realtime-events.ts';
import { captureMicrophone } from '../audio/microphone/microphone-capture.ts';
import { openWebSocket } from '../audio/text-socket.ts';
import type { SessionMedia } from './session-ports.ts';

const OUTPUT_SAMPLE_RATE = 48_000;

/**
 * A graph has the rate of the system's default output, whichever device it plays on. That of a wireless headset whose microphone
 * is in use is 8 or 16 kHz, and the audience would hear a telephone on the cable.
 */
function createAudioGraph(latencyHint: AudioContextOptions['latencyHint'] = 'interactive'): AudioContext {
  const graph = new AudioContext({ latencyHint });
  if (graph.sampleRate >= TTS_SAMPLE_RATE) return graph;
  void graph.close();
  return new AudioContext({ latencyHint, sampleRate: OUTPUT_SAMPLE_RATE });
}

export const browserMedia: SessionMedia = {
  getUserMedia: (constraints) => navigator.mediaDevices.getUserMedia(constraints),
  captureMicrophone,
  createAudioGraph,
  openSocket: openWebSocket,
  onNetworkOnline(listener) {
    window.addEventListener('online', listener);
    return () => window.removeEventListener('online', listener);
  },
};
