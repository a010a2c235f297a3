// Times frames of sound on their way through a gateway, beside the same frames sent directly.
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { append } from '../../../desktop/src/providers/gateway/testing/page.ts';
import {
  certificate,
  customEndpoints,
  gatewayFor,
  pageUrl,
} from '../../../desktop/src/providers/gateway/testing/rig.ts';
import { encodeAudio } from '../../../desktop/src/providers/volcengine/volcengine-ast-codec.ts';
import type { ProviderId } from '../../../desktop/src/shared/providers/provider-types.ts';
import type { Frame } from '../../../stand-ins/speech/faults.ts';
import { encodeEvent, qwenFaultFrames } from '../../../stand-ins/speech/qwen/qwen-events.ts';
import { startQwen } from '../../../stand-ins/speech/qwen/qwen.ts';
import { startStandIn, type Call } from '../../../stand-ins/speech/server.ts';
import { astEvents, astResponse } from '../../../stand-ins/speech/volcengine/ast-messages.ts';
import { startVolcengineAst } from '../../../stand-ins/speech/volcengine/volcengine-ast.ts';

const FRAMES_TIMED = 1500;

// 100 ms of sound, up at 16 kHz and down at 24 kHz.
export const [chunkUp, chunkDown] = [Buffer.alloc(3200, 1), Buffer.alloc(4800, 1)];
const pageFrame = JSON.stringify(append(chunkUp));
export const wires = {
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

export async function gatewayBefore(provider: ProviderId, standInUrl: string) {
  const gateway = gatewayFor({ [provider]: customEndpoints(standInUrl) });
  return { gateway, url: pageUrl(await gateway.start(), `/api/realtime/${provider}`) };
}

/** The stand-ins' server with a service that answers each frame with one of sound, and notes when it did. */
async function startEcho(provider: ProviderId) {
  const { greeting, down } = wires[provider];
  const calls: { answeredAt: number }[] = [];
  function converse({ line }: Call) {
    const call = { answeredAt: 0 };
    calls.push(call);
    function receive() {
      call.answeredAt = performance.now();
      line.send(down);
    }
    return { greeting, receive, faultFrames: qwenFaultFrames };
  }
  const service = { path: '/', keyOf: () => 'any', decode: (frame: Buffer) => frame, converse };
  return { ...(await startStandIn(service, { certificate, remember: false })), calls };
}

/** Every conversation is held twice, directly and through the gateway, in turns: the machine's load hits both alike. */
export async function timeFrames(provider: ProviderId, conversations: number) {
  const echo = await startEcho(provider);
  const { gateway, url } = await gatewayBefore(provider, echo.url);
  const direct = { up: [] as number[], down: [] as number[] };
  const relayed = structuredClone(direct);

  async function connect(address: string, frame: Frame, times: typeof direct) {
    const socket = new WebSocket(address);
    await once(socket, 'message');
    const call = echo.calls.at(-1)!;
    return async () => {
      const sentAt = performance.now();
      socket.send(frame);
      await once(socket, 'message');
      times.down.push(performance.now() - call.answeredAt);
      times.up.push(call.answeredAt - sentAt);
    };
  }

  const pairs = [];
  while (pairs.length < conversations)
    pairs.push([await connect(echo.url, wires[provider].up, direct), await connect(url, pageFrame, relayed)]);
  async function talk(pair: (() => Promise<void>)[]) {
    while (relayed.up.length < FRAMES_TIMED)
      for (const timeOneFrame of pair) {
        // Twenty conversations then run at the pace of speech, and meet by chance as real ones do.
        await sleep(Math.random() * 5 * conversations);
        await timeOneFrame();
      }
  }
  await Promise.all(pairs.map(talk));

  await Promise.all([echo.close(), gateway.close()]);
  return { direct, relayed };
}
