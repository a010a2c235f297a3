// What the gateway costs: time added to a frame of sound each way, memory over an hour, and the codecs' work.
import { once } from 'node:events';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { memoryInUse } from '../../../desktop/src/base/testing/memory-in-use.ts';
import { appends, finish, translationSession, update } from '../../../desktop/src/providers/gateway/testing/page.ts';
import { certificate } from '../../../desktop/src/providers/gateway/testing/rig.ts';
import { decodeResponse, encodeAudio } from '../../../desktop/src/providers/volcengine/volcengine-ast-codec.ts';
import {
  decodeTtsFrame,
  encodeTtsEvent,
  encodeTtsFrame,
} from '../../../desktop/src/providers/volcengine/volcengine-tts-codec.ts';
import type { ProviderId } from '../../../desktop/src/shared/providers/provider-types.ts';
import { classifyQwenServerFrame } from '../../../desktop/src/shared/providers/qwen-frames.ts';
import { mandarinSpeech } from '../../fixtures/speech/mandarin.ts';
import { percentile, report } from '../figures.ts';
import { chunkDown, chunkUp, gatewayBefore, timeFrames, wires } from './gateway-frames.ts';

/**
 * At 100 ms of sound a chunk, 36,000 of them make 3600 s. They are sent as fast as the loop below
 * allows, not in real time.
 */
const CHUNKS_AN_HOUR = 36_000;

async function addedLatency(provider: ProviderId, conversations: number): Promise<void> {
  const { direct, relayed } = await timeFrames(provider, conversations);
  for (const way of ['up', 'down'] as const)
    for (const [figure, share] of [
      ['median', 0.5],
      ['99th percentile', 0.99],
    ] as const) {
      // This is the difference of two percentiles, not the percentile of the differences between
      // paired frames. With 1.4 ms relayed and 0.9 ms direct it reports 0.5 ms, and noise can push
      // a very small cost below zero.
      const added = percentile(relayed[way], share) - percentile(direct[way], share);
      report(`${provider}, ${conversations} at once: added on the way ${way}, ${figure}`, added, 'ms');
    }
}

async function memoryOverAnHour(provider: ProviderId): Promise<void> {
  const standIn = await wires[provider].start({ certificate, timeScale: 0, remember: false });
  const { gateway, url } = await gatewayBefore(provider, standIn.url);
  const speech = appends(mandarinSpeech()).map((chunk) => JSON.stringify(chunk));
  let framesDown = 0;
  const page = new WebSocket(url).on('message', () => framesDown++);
  // A ws socket throws when it is told to send while it is still connecting.
  await once(page, 'open');
  page.send(JSON.stringify(update({ ...translationSession, modalities: ['text', 'audio'] })));
  await once(page, 'message');

  const weights: number[] = [];
  for (let chunk = 1; chunk <= CHUNKS_AN_HOUR; chunk++) {
    // The recorded speech is repeated for as long as the hour lasts. The remainder keeps the index
    // inside the array.
    page.send(speech[chunk % speech.length]!);
    // One turn of the event loop lets the sockets read and write. Without it the sends would pile
    // up in memory, and the pile would be weighed instead of the gateway.
    await nextTurn();
    // That is once in 6000 chunks, or ten minutes of sound, so six weights are taken and the last
    // falls on the final chunk.
    if (chunk % (CHUNKS_AN_HOUR / 6) !== 0) continue;
    // What is still in flight would be weighed too.
    await sleep(200);
    weights.push(memoryInUse());
  }
  // Added before the finish is sent, so the closing event can't be missed, and after the hour, so
  // that the search through frames doesn't burden the measured part.
  page.on('message', (frame: Buffer) => {
    if (frame.includes('"session.finished"')) page.close(1000);
  });
  page.send(JSON.stringify(finish));
  const [code] = await once(page, 'close');
  // A session that broke off carries less than an hour of sound. Its memory figure must not be
  // reported as if it were whole.
  if (code !== 1000) throw new Error(`The hour ended with close code ${code}.`);
  // The first weight is from minute 10, so what the start of the session allocates doesn't count
  // as growth.
  const grownKb = (weights.at(-1)! - weights[0]!) / 1000;
  report(`${provider}: memory grown from minute 10 to 60 (${framesDown} frames down)`, grownKb, 'kB');
  await Promise.all([standIn.close(), gateway.close()]);
}

function codecWork(what: string, work: () => unknown): void {
  const repeat = (times: number) => {
    for (let time = 0; time < times; time++) work();
  };
  // These runs warm the code up, so the timed ones meet functions that the engine has already had
  // the chance to optimise.
  repeat(20_000);
  const startedAt = performance.now();
  repeat(100_000);
  // The elapsed time is turned into seconds first: 100,000 runs in 500 ms are 200,000 frames/s.
  report(what, 100_000 / ((performance.now() - startedAt) / 1000), 'frames/s');

  // So few that no collection runs between the two weighings.
  const before = memoryInUse();
  repeat(100);
  // The contents of buffers lie outside the JavaScript heap, so heapUsed alone would miss most of
  // what a codec for sound allocates. The weight before must be the same sum for the subtraction
  // to hold.
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  report(`${what}: garbage`, (heapUsed + arrayBuffers - before) / 100, 'bytes/frame');
}

/**
 * Encoded once, ahead of the timing, so that the reading bench below measures decoding alone.
 */
const seedTtsSound = encodeTtsFrame({ type: 11, event: 352, sessionId: crypto.randomUUID(), payload: chunkDown });
const sessionId = crypto.randomUUID();
codecWork('Volcengine translation, writing sound', () => encodeAudio(sessionId, chunkUp));
codecWork('Volcengine translation, reading sound', () => decodeResponse(wires.volcengine.down));
codecWork('Seed TTS, writing an event', () => encodeTtsEvent(102, { sessionId }));
codecWork('Seed TTS, reading sound', () => decodeTtsFrame(seedTtsSound));
codecWork('Qwen, parsing and classifying sound', () => classifyQwenServerFrame(JSON.parse(wires.qwen.down)));

// One measurement at a time: they share this process, so a second one would add to the first one's
// delays and memory.
for (const provider of ['qwen', 'volcengine'] as const) {
  for (const conversations of [1, 20]) await addedLatency(provider, conversations);
  await memoryOverAnHour(provider);
}
