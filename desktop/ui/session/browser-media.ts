// A session's microphone, audio graph and sockets in a real page.
import { openWebSocket } from '../audio/text-socket.ts';
import type { SessionMedia } from './session-ports.ts';

export const browserMedia: SessionMedia = {
  getUserMedia: (constraints) => navigator.mediaDevices.getUserMedia(constraints),
  createAudioGraph: () => new AudioContext({ latencyHint: 'interactive' }),
  openSocket: openWebSocket,
  onNetworkOnline(listener) {
    window.addEventListener('online', listener);
    return () => window.removeEventListener('online', listener);
  },
};
