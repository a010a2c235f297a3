import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageTests } from '../../testing/page-tests.ts';
import type * as playback from './pcm-playback.ts';

const openPage = pageTests<typeof playback>(import.meta, { modules: ['./pcm-playback.ts'], body: '' });

test('on a device with 44.1 kHz no sample is heard twice where one chunk ends and the next begins', async (t) => {
  const { ui } = await openPage(t);
  const levels = await ui.evaluate(async ({ schedulePcm }) => {
    const rate = 44_100;
    const heard = new Set<number>();
    // After these lengths the browser rounds the end of a chunk up, and the start of the next one down.
    for (const length of [920, 1000, 1080]) {
      const graph = new OfflineAudioContext(1, rate / 5, rate);
      let startAt = 0.025;
      for (const samples of [length, 2400].map((size) => new Int16Array(size).fill(16_384))) {
        const place = { graph: graph as unknown as AudioContext, destination: graph.destination, startAt };
        startAt = schedulePcm({ ...place, samples, sampleRate: 24_000, onEnded() {} })!.endAt;
      }
      const sound = (await graph.startRendering()).getChannelData(0);
      for (const level of sound.slice(0.026 * rate, (startAt - 0.001) * rate)) heard.add(level);
    }
    return [...heard];
  });
  assert.deepEqual(levels, [0.5]);
});

test('a chunk that a busy page has started too late is heard to its end, and only then the next one', async (t) => {
  const { ui } = await openPage(t);
  const { heardMs, loudest } = await ui.evaluate(async ({ schedulePcm }) => {
    const graph = new OfflineAudioContext(1, 48_000, 48_000);
    void graph.suspend(0.1).then(() => {
      let startAt = graph.currentTime - 0.06;
      for (const samples of [2400, 2400].map((size) => new Int16Array(size).fill(16_384))) {
        const place = { graph: graph as unknown as AudioContext, destination: graph.destination, startAt };
        startAt = schedulePcm({ ...place, samples, sampleRate: 24_000, onEnded() {} })!.endAt;
      }
      return graph.resume();
    });
    const sound = (await graph.startRendering()).getChannelData(0);
    return { heardMs: sound.filter((level) => level !== 0).length / 48, loudest: Math.max(...sound) };
  });
  assert.deepEqual([heardMs, loudest], [200, 0.5]);
});
