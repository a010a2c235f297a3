// What a sentence costs a live session early and late on one connection, from the provider's frames to the output.
import { qwenFrames } from '../../desktop/ui/session/testing/qwen-turn.ts';
import { volcengineFrames } from '../../desktop/ui/session/testing/scripted-provider.ts';
import { ROADS, SessionRig } from '../../desktop/ui/session/testing/session-rig.ts';
import { median, report } from './figures.ts';

async function sentenceCosts(settings: (typeof ROADS)[keyof typeof ROADS], count: number): Promise<number[]> {
  const rig = await new SessionRig(settings).start();
  const costs: number[] = [];
  for (let sentence = 1; sentence <= count; sentence++) {
    const utterance = { sentence, start: 2000 * sentence, end: 2000 * sentence + 1000 };
    const frames =
      settings.provider === 'qwen'
        ? qwenFrames(utterance, settings.outputMode === 'voice')
        : volcengineFrames(utterance);
    const texts = frames.map((frame) => JSON.stringify(frame));
    const startedAt = performance.now();
    rig.provider.socket.receive(...texts);
    await rig.clock.advance(0);
    rig.clock.tick(1600);
    await rig.clock.advance(0);
    costs.push(1000 * (performance.now() - startedAt));
    rig.forget();
  }
  await rig.stop();
  return costs;
}

for (const [road, settings] of Object.entries(ROADS)) {
  // Without a warm-up the early sentences would pay for the compiler, and hide any growth.
  await sentenceCosts(settings, 1000);
  const costs = await sentenceCosts(settings, 5010);
  const [early, late] = [median(costs.slice(0, 20)), median(costs.slice(-20))];
  report(`${road}: around the 10th sentence`, early, 'µs');
  report('  around the 5,000th (limit: twice as much)', late, 'µs');
  if (late > 2 * early) process.exitCode = 1;
}
