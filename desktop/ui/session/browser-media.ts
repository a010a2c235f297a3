// A session's microphone, audio graphs and sockets in a real page.
import { captureMicrophone } from '../audio/microphone/microphone-capture.ts';
import { openWebSocket } from '../audio/text-socket.ts';
import type { SessionMedia } from './session-ports.ts';

export const browserMedia: SessionMedia = {
  getUserMedia: (constraints) => navigator.mediaDevices.getUserMedia(constraints),
  captureMicrophone,
  createAudioGraph: (latencyHint = 'interactive') => new AudioContext({ latencyHint }),
  openSocket: openWebSocket,
  onNetworkOnline(listener) {
    window.addEventListener('online', listener);
    return () => window.removeEventListener('online', listener);
  },
};
