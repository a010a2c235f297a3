// The least that a page could do in a live session's place: hold the microphone and play sound, or talk to the provider.
import { bytesToBase64 } from '../../../desktop/src/shared/base64.ts';
import type { QwenTranslationEvent } from '../../../desktop/src/shared/providers/realtime-events.ts';
import {
  decodeBase64Pcm16,
  floatToPcm16,
  MICROPHONE_SAMPLE_RATE,
  pcm16ToFloat,
} from '../../../desktop/ui/audio/pcm16.ts';
import { openFixedGainMicrophone } from '../../../desktop/ui/session/devices/fixed-gain-microphone.ts';

const VOICE_RATE = 24_000;
const BLOCK_FRAMES = 1024;
const CHUNK_SAMPLES = MICROPHONE_SAMPLE_RATE / 10;

/** With the browser's own filters, as a session has them. */
async function listen() {
  const graph = new AudioContext({ latencyHint: 'interactive', sampleRate: 48_000 });
  const { stream } = await openFixedGainMicrophone(navigator.mediaDevices);
  return { graph, microphone: graph.createMediaStreamSource(stream) };
}

export async function holdMicrophoneAndPlay(): Promise<void> {
  const { graph, microphone } = await listen();
  microphone.connect(new GainNode(graph, { gain: 0 })).connect(graph.destination);
  const tone = graph.createOscillator();
  tone.connect(graph.destination);
  tone.start();
}

/** Every third sample will do for the stand-in, which only hears levels. */
function upload(graph: AudioContext, microphone: AudioNode, send: (event: object) => void): void {
  const samples: number[] = [];
  let frames = 0;
  const tap = graph.createScriptProcessor(BLOCK_FRAMES, 1, 1);
  tap.onaudioprocess = ({ inputBuffer }) => {
    for (const sample of inputBuffer.getChannelData(0)) if (frames++ % 3 === 0) samples.push(sample);
    if (samples.length < CHUNK_SAMPLES) return;
    const { buffer } = floatToPcm16(samples.splice(0, CHUNK_SAMPLES));
    send({ type: 'input_audio_buffer.append', audio: bytesToBase64(new Uint8Array(buffer)) });
  };
  microphone.connect(tap).connect(graph.destination);
}

/** It sends the same chunks of 100 ms as a session, shows each text as it comes, and plays without any lead. */
export async function translate(address: string): Promise<void> {
  const { graph, microphone } = await listen();
  const socket = new WebSocket(address);
  let playedUntil = 0;

  function play(base64: string): void {
    const samples = pcm16ToFloat(decodeBase64Pcm16(base64));
    const buffer = graph.createBuffer(1, samples.length, VOICE_RATE);
    buffer.getChannelData(0).set(samples);
    const source = new AudioBufferSourceNode(graph, { buffer });
    source.connect(graph.destination);
    playedUntil = Math.max(playedUntil, graph.currentTime);
    source.start(playedUntil);
    playedUntil += buffer.duration;
  }

  socket.onmessage = ({ data }: MessageEvent<string>) => {
    const event = JSON.parse(data) as QwenTranslationEvent;
    if (event.type === 'response.audio.delta') play(event.delta);
    if (event.type === 'response.audio_transcript.text') document.body.textContent = `${event.text}${event.stash}`;
  };
  await new Promise((opened, failed) => Object.assign(socket, { onopen: opened, onerror: failed }));
  const send = (event: object) => socket.send(JSON.stringify(event));
  const turn_detection = { type: 'server_vad', silence_duration_ms: 800 };
  const session = { modalities: ['text', 'audio'], turn_detection, translation: { language: 'en' } };
  send({ type: 'session.update', session });
  upload(graph, microphone, send);
}
