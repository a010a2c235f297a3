// What a crowded room and a hostile relay cost the host, whose event loop also relays the live sound.
import { test } from 'node:test';
import { parseVodIveziChatEvent } from '../../desktop/src/public-chat/relay/relay-frames.ts';
import { createPublicChatReplyPolicy } from '../../desktop/src/public-chat/rules/reply-policy.ts';
import { detectPublicChatLanguage } from '../../desktop/src/public-chat/translation/language-detection.ts';
import { chatHost } from '../public-chat/chat-host.ts';
import { floodFrame } from '../public-chat/flood.ts';
import { percentile, report } from './figures.ts';
import { timeFrames } from './providers/gateway-frames.ts';
import { longestStallMs } from './stalls.ts';

const [floodSeconds = 30] = process.argv.slice(2).map(Number);

function reportPace(what: string, work: (frame: string) => unknown): void {
  // The frames are all built before the clock starts, so making them doesn't slow the measured
  // pace.
  const frames = Array.from({ length: 100_000 }, (_, index) => floodFrame(index));
  const startedAt = performance.now();
  for (const frame of frames) work(frame);
  report(what, frames.length / ((performance.now() - startedAt) / 1000), 'comments/s');
}

const policy = createPublicChatReplyPolicy({ settings: { enabled: true, autoReplyEnabled: true } });
// The next measure parses the same frames too, so this one shows how much of its cost is
// JSON.parse.
reportPace('JSON.parse alone', (frame) => JSON.parse(frame));
reportPace('parser, policy and language detection', (frame) => {
  const comment = parseVodIveziChatEvent(JSON.parse(frame))!;
  return [policy.evaluate(comment), detectPublicChatLanguage(comment.text)];
});

// The stand-ins run on the same event loop, so their work counts against the host.
await test('a flood in a live session', async (t) => {
  const { ask, relay, platform, goLive } = await chatHost(t);
  await ask('probePublicChat');
  await goLive();
  // Taken before any flood, and used for every room. A relayed frame is compared with a direct one
  // from calm conditions, so the delay that the comments cause shows up in the figure instead of
  // cancelling out.
  const { direct: baseline } = await timeFrames('qwen', 1);

  async function measure(room: string, seconds: number): Promise<void> {
    const relayed = { up: [] as number[], down: [] as number[] };
    const stall = await longestStallMs(async () => {
      const end = performance.now() + seconds * 1000;
      // The condition is checked after a round, so 0 seconds still gives one full round. A round
      // is never cut short, so the measurement can run past its end.
      do {
        const round = await timeFrames('qwen', 1);
        relayed.up.push(...round.relayed.up);
        relayed.down.push(...round.relayed.down);
      } while (performance.now() < end);
    });
    report(`${room}: longest stall of the event loop`, stall.own, 'ms');
    for (const way of ['up', 'down'] as const)
      report(
        `${room}: added by the gateway on the way ${way}, 99th percentile`,
        percentile(relayed[way], 0.99) - percentile(baseline[way], 0.99),
        'ms',
      );
  }

  await measure('a quiet room', 0);
  // The count runs on from the first pace to the second, so no frame index is sent twice.
  let said = 0;
  for (const commentsASecond of [50, 6000]) {
    const [startedAt, saidBefore] = [performance.now(), said];
    // The total that should have been sent by now. At 6000 a second, 5 ms after the start, it is
    // 30 above what was said before.
    const due = () => saidBefore + (commentsASecond * (performance.now() - startedAt)) / 1000;
    // Timers come late when the loop is busy. Sending up to the due total makes up for it in a
    // burst, so the average pace holds where one comment a tick would fall behind.
    const talking = setInterval(() => {
      while (said < due()) relay.send(floodFrame(said++));
      // A real window does not keep what it was sent.
      platform.window('main')!.sent.length = 0;
    }, 1);
    await measure(`${commentsASecond} comments a second`, floodSeconds);
    // Stopped before the next pace starts its own timer, as two running together would both
    // advance the count.
    clearInterval(talking);
  }
  // Asked once at the end, so the figures cover both paces together.
  const { receivedCount, droppedCount } = await ask('getPublicChatStatus');
  report('comments that the host took', receivedCount, '');
  report('comments that it dropped unread or unshown', droppedCount, '');
});
