// The page of the live load: microphone to socket, socket to the cable, with bridge calls and subtitles beside them.
import type { BridgeChannel } from '../../desktop/src/shared/bridge/bridge-channel.ts';

declare const host: BridgeChannel;

const CALLBACK_FRAMES = 1024;
/** How far playback runs behind the socket. */
const LEAD_SECONDS = 0.15;

// Made while the page loads and never resumed: it runs only where audio needs no gesture.
const graph = new AudioContext() as AudioContext & { setSinkId(id: string): Promise<void> };
export const graphState = () => graph.state;
export const measured = { callbackGapsMs: [] as number[], bridgeTimesMs: [] as number[] };

function playEchoes(socket: WebSocket): void {
  let next = 0;
  socket.binaryType = 'arraybuffer';
  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    const buffer = graph.createBuffer(1, CALLBACK_FRAMES, graph.sampleRate);
    buffer.copyToChannel(new Float32Array(data), 0);
    const source = new AudioBufferSourceNode(graph, { buffer });
    if (next < graph.currentTime) next = graph.currentTime + LEAD_SECONDS;
    source.connect(graph.destination);
    source.start(next);
    next += buffer.duration;
  };
}

async function sendMicrophone(socket: WebSocket): Promise<void> {
  // The browser's own filters would take a steady tone for noise.
  const audio = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  const microphone = graph.createMediaStreamSource(await navigator.mediaDevices.getUserMedia({ audio }));
  const processor = graph.createScriptProcessor(CALLBACK_FRAMES, 1, 1);
  let lastCallback: number | undefined;
  processor.onaudioprocess = ({ inputBuffer }) => {
    if (lastCallback) measured.callbackGapsMs.push(performance.now() - lastCallback);
    lastCallback = performance.now();
    socket.send(inputBuffer.getChannelData(0));
  };
  microphone.connect(processor).connect(graph.destination);
}

async function timeRequest(): Promise<void> {
  const sentAt = performance.now();
  await host.request('echo', 'x'.repeat(200));
  measured.bridgeTimesMs.push(performance.now() - sentAt);
}

export async function begin(socketAddress: string, outputLabel: string): Promise<void> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  await graph.setSinkId(devices.find(({ label }) => label === outputLabel)!.deviceId);
  const socket = new WebSocket(socketAddress);
  await new Promise((opened) => (socket.onopen = opened));
  playEchoes(socket);
  await sendMicrophone(socket);
  setInterval(() => void timeRequest(), 50);
  setInterval(() => void host.request('subtitle', `今天直播间的价格是 ${Math.round(performance.now())} 元`), 100);
}
