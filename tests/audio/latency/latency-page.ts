// A page with two clients of the same provider on one audio graph: a live session, and the least that could do its work.
import type { BridgeChannel } from '../../../desktop/src/shared/bridge/bridge-channel.ts';
import type { OverlayReply } from '../../../desktop/src/shared/host/overlay.ts';
import type { QwenTranslationEvent } from '../../../desktop/src/shared/providers/realtime-events.ts';
import { decodeBase64Pcm16, pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import { PageSession, type SessionOrder } from '../page-session.ts';

declare const host: BridgeChannel;

const VOICE_RATE = 24_000;

function playAtOnce(graph: AudioContext, base64: string): void {
  const samples = pcm16ToFloat(decodeBase64Pcm16(base64));
  const buffer = graph.createBuffer(1, samples.length, VOICE_RATE);
  buffer.getChannelData(0).set(samples);
  const source = new AudioBufferSourceNode(graph, { buffer });
  source.connect(graph.destination);
  source.start();
}

/** It reports a drawn subtitle as the overlay does: in the next animation frame. */
function startBareClient(url: string, graph: AudioContext): Promise<unknown> {
  const socket = new WebSocket(url);
  socket.onmessage = ({ data }: MessageEvent<string>) => {
    const event = JSON.parse(data) as QwenTranslationEvent;
    if (event.type === 'response.audio.delta') playAtOnce(graph, event.delta);
    if (event.type !== 'response.audio_transcript.delta') return;
    document.body.textContent = event.delta;
    requestAnimationFrame(() => void host.request('bareSubtitleDrawn'));
  };
  return new Promise((opened, failed) => Object.assign(socket, { onopen: opened, onerror: failed }));
}

export async function start(order: SessionOrder, bareUrl: string): Promise<void> {
  const live = await PageSession.prepare(order);
  live.hostCalls = {
    updateOverlay: (request) => host.request('updateOverlay', request) as Promise<OverlayReply>,
    recordEvent: (type, detail) => host.request('recordEvent', type, detail) as Promise<{ accepted: boolean }>,
  };
  await live.begin();
  await startBareClient(bareUrl, live.graph);
}
