// What the gateway costs: time added to a frame of sound each way, memory over an hour, and the codecs' work.
import { once } from 'node:events';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { memoryInUse } from '../../desktop/src/base/testing/memory-in-use.ts';
import {
  append,
  appends,
  finish,
  translationSession,
  update,
} from '../../desktop/src/providers/gateway/testing/page.ts';
import { certificate, customEndpoints, gatewayFor, pageUrl } from '../../desktop/src/providers/gateway/testing/rig.ts';
import { decodeResponse, encodeAudio } from '../../desktop/src/providers/volcengine/volcengine-ast-codec.ts';
import {
  decodeTtsFrame,
  encodeTtsEvent,
  encodeTtsFrame,
} from '../../desktop/src/providers/volcengine/volcengine-tts-codec.ts';
import type { ProviderId } from '../../desktop/src/shared/providers/provider-types.ts';
import { classifyQwenServerFrame } from '../../desktop/src/shared/providers/qwen-frames.ts';
import type { Frame } from '../../stand-ins/speech/faults.ts';
import { encodeEvent, qwenFaultFrames } from '../../stand-ins/speech/qwen/qwen-events.ts';
import { startQwen } from '../../stand-ins/speech/qwen/qwen.ts';
import { startStandIn, type Call } from '../../stand-ins/speech/server.ts';
import { astEvents, astResponse } from '../../stand-ins/speech/volcengine/ast-messages.ts';
import { startVolcengineAst } from '../../stand-ins/speech/volcengine/volcengine-ast.ts';
import { mandarinSpeech } from '../fixtures/speech/mandarin.ts';
import { percentile, report } from './figures.ts';

/**
 * Relayed frames in all, summed over the conversations and not for each. At 1500 samples the 99th
 * percentile still has about 15 above it.
 */
const FRAMES_TIMED = 1500;
/**
 * At 100 ms a chunk: 36,000 × 0.1 s = 3600 s of sound.
 */
const CHUNKS_AN_HOUR = 36_000;

// 100 ms of sound, up at 16 kHz and down at 24 kHz.
const [chunkUp, chunkDown] = [Buffer.alloc(3200, 1), Buffer.alloc(4800, 1)];
/**
 * The page's side speaks the same JSON whatever the provider, so this one frame serves every
 * relayed conversation.
 */
const pageFrame = JSON.stringify(append(chunkUp));
/**
 * What each service itself speaks. `up` is sent only by the direct connection, and `greeting` and
 * `down` come from the echo on both roads. For Volcengine the relayed road therefore carries the
 * gateway's translation between JSON and binary as well.
 */
const wires = {
  qwen: {
    start: startQwen,
    greeting: JSON.stringify({ type: 'session.created' }),
    up: pageFrame,
    down: encodeEvent({ type: 'response.audio.delta', delta: chunkDown.toString('base64') }),
  },
  volcengine: {
    start: startVolcengineAst,
    greeting: astResponse.encode({ event: astEvents.sessionStarted }),
    up: encodeAudio(crypto.randomUUID(), chunkUp),
    down: Buffer.from(astResponse.encode({ event: astEvents.audio, data: chunkDown })),
  },
};

async function gatewayBefore(provider: ProviderId, standInUrl: string) {
  const gateway = gatewayFor({ [provider]: customEndpoints(standInUrl) });
  return { gateway, url: pageUrl(await gateway.start(), `/api/realtime/${provider}`) };
}

/** The stand-ins' server with a service that answers each frame with one of sound, and notes when it did. */
async function startEcho(provider: ProviderId) {
  const { greeting, down } = wires[provider];
  const calls: { answeredAt: number }[] = [];
  function converse({ line }: Call) {
    // One record for each conversation, overwritten at every frame. That is enough because a
    // conversation sends its next frame only after the answer to the last has arrived.
    const call = { answeredAt: 0 };
    calls.push(call);
    function receive() {
      // Taken before the send, so the cost of sending the answer counts towards the way down.
      call.answeredAt = performance.now();
      line.send(down);
    }
    return { greeting, receive, faultFrames: qwenFaultFrames };
  }
  // The frames pass undecoded, so that the echo adds as little work of its own as it can.
  const service = { path: '/', keyOf: () => 'any', decode: (frame: Buffer) => frame, converse };
  return { ...(await startStandIn(service, { certificate, remember: false })), calls };
}

/** Every conversation is held twice, directly and through the gateway, in turns: the machine's load hits both alike. */
async function addedLatency(provider: ProviderId, conversations: number): Promise<void> {
  const echo = await startEcho(provider);
  const { gateway, url } = await gatewayBefore(provider, echo.url);
  const direct = { up: [] as number[], down: [] as number[] };
  // A copy with arrays of its own. Shared arrays would mix the two roads' samples.
  const relayed = structuredClone(direct);

  async function connect(address: string, frame: Frame, times: typeof direct) {
    const socket = new WebSocket(address);
    // The greeting shows that the echo has taken the call, so its record is in `calls` by now. The
    // last record is this socket's only while connections are opened one after another.
    await once(socket, 'message');
    const call = echo.calls.at(-1)!;
    return async () => {
      const sentAt = performance.now();
      // The listener below is added in the same turn as the send, so the answer cannot slip in
      // before it.
      socket.send(frame);
      await once(socket, 'message');
      // Both ends read the clock of this one process. Sent at 10 ms, answered at 12 and received
      // at 15 gives 2 ms up and 3 ms down.
      times.down.push(performance.now() - call.answeredAt);
      times.up.push(call.answeredAt - sentAt);
    };
  }

  // Opened strictly in sequence, which `connect` needs to find its own record.
  const pairs = [];
  while (pairs.length < conversations)
    pairs.push([await connect(echo.url, wires[provider].up, direct), await connect(url, pageFrame, relayed)]);
  async function talk(pair: (() => Promise<void>)[]) {
    // All conversations fill the same arrays, so with twenty of them a few frames more than the
    // limit may be timed. Each pass waits twice, 50 ms on average with twenty, which gives either
    // connection a frame about every 100 ms.
    while (relayed.up.length < FRAMES_TIMED)
      for (const timeOneFrame of pair) {
        // Twenty conversations then run at the pace of speech, and meet by chance as real ones do.
        await sleep(Math.random() * 5 * conversations);
        await timeOneFrame();
      }
  }
  await Promise.all(pairs.map(talk));

  for (const way of ['up', 'down'] as const)
    for (const [figure, share] of [
      ['median', 0.5],
      ['99th percentile', 0.99],
    ] as const) {
      // A difference between two percentiles, not a percentile of differences: a relayed median of
      // 0.9 ms and a direct one of 0.3 ms report 0.6 ms. Noise can make it negative.
      const added = percentile(relayed[way], share) - percentile(direct[way], share);
      report(`${provider}, ${conversations} at once: added on the way ${way}, ${figure}`, added, 'ms');
    }
  await Promise.all([echo.close(), gateway.close()]);
}

async function memoryOverAnHour(provider: ProviderId): Promise<void> {
  const standIn = await wires[provider].start({ certificate, timeScale: 0, remember: false });
  const { gateway, url } = await gatewayBefore(provider, standIn.url);
  // Turned into text once and then sent round and round, so that the loop below allocates little
  // of its own.
  const speech = appends(mandarinSpeech()).map((chunk) => JSON.stringify(chunk));
  let framesDown = 0;
  const page = new WebSocket(url).on('message', () => framesDown++);
  await once(page, 'open');
  page.send(JSON.stringify(update({ ...translationSession, modalities: ['text', 'audio'] })));
  // No sound goes up before the first reply to the session's settings.
  await once(page, 'message');

  const weights: number[] = [];
  for (let chunk = 1; chunk <= CHUNKS_AN_HOUR; chunk++) {
    page.send(speech[chunk % speech.length]!);
    // Gives the sockets a turn after each chunk. Without it the whole hour would pile up in the
    // send buffer before anything was read.
    await nextTurn();
    // Every 6000 chunks, which is ten minutes of sound and not of real time. It makes six
    // weighings.
    if (chunk % (CHUNKS_AN_HOUR / 6) !== 0) continue;
    // What is still in flight would be weighed too.
    await sleep(200);
    weights.push(memoryInUse());
  }
  // Added before `finish` is sent, so that the last event cannot be missed.
  page.on('message', (frame: Buffer) => {
    if (frame.includes('"session.finished"')) page.close(1000);
  });
  page.send(JSON.stringify(finish));
  const [code] = await once(page, 'close');
  // A session that broke off must not pass for an hour's figure.
  if (code !== 1000) throw new Error(`The hour ended with close code ${code}.`);
  // The first weighing is at minute 10, so what start-up and the first sentences allocate is left
  // out. From 30,000,000 to 30,250,000 bytes is 250 kB.
  const grownKb = (weights.at(-1)! - weights[0]!) / 1000;
  report(`${provider}: memory grown from minute 10 to 60 (${framesDown} frames down)`, grownKb, 'kB');
  await Promise.all([standIn.close(), gateway.close()]);
}

/**
 * The results are dropped at once, so whatever `work` allocates counts as garbage.
 */
function codecWork(what: string, work: () => unknown): void {
  const repeat = (times: number) => {
    for (let time = 0; time < times; time++) work();
  };
  // Lets the engine optimise the code before the clock starts.
  repeat(20_000);
  const startedAt = performance.now();
  repeat(100_000);
  // 100,000 rounds in 250 ms make 400,000 frames/s.
  report(what, 100_000 / ((performance.now() - startedAt) / 1000), 'frames/s');

  // So few that no collection runs between the two weighings.
  const before = memoryInUse();
  repeat(100);
  // Read straight after the work. The contents of larger buffers lie outside the heap, so both
  // figures are added: 600,000 bytes more after 100 rounds are 6000 a frame.
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  report(`${what}: garbage`, (heapUsed + arrayBuffers - before) / 100, 'bytes/frame');
}

/**
 * Encoded once and outside the work, so that the reading below is timed alone.
 */
const seedTtsSound = encodeTtsFrame({ type: 11, event: 352, sessionId: crypto.randomUUID(), payload: chunkDown });
const sessionId = crypto.randomUUID();
codecWork('Volcengine translation, writing sound', () => encodeAudio(sessionId, chunkUp));
codecWork('Volcengine translation, reading sound', () => decodeResponse(wires.volcengine.down));
codecWork('Seed TTS, writing an event', () => encodeTtsEvent(102, { sessionId }));
codecWork('Seed TTS, reading sound', () => decodeTtsFrame(seedTtsSound));
// The parsing belongs to the work here, since a Qwen frame arrives as text with its sound in
// base64.
codecWork('Qwen, parsing and classifying sound', () => classifyQwenServerFrame(JSON.parse(wires.qwen.down)));

// One measurement at a time, because two at once would load each other's figures.
for (const provider of ['qwen', 'volcengine'] as const) {
  for (const conversations of [1, 20]) await addedLatency(provider, conversations);
  await memoryOverAnHour(provider);
}
