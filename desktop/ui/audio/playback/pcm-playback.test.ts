/*
 * Runs `schedulePcm` in a browser page and inspects the samples that an `OfflineAudioContext`
 * renders. Each test chains two chunks, the second starting at the `endAt` of the first, and fills
 * them with a constant level, so that a gap, a cut or an overlap shows up as another level or
 * length.
 */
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
      // A fifth of a second is enough: the longest pair ends at 0.025 + 0.045 + 0.1 = 0.17 s.
      const graph = new OfflineAudioContext(1, rate / 5, rate);
      let startAt = 0.025;
      for (const samples of [length, 2400].map((size) => new Int16Array(size).fill(16_384))) {
        const place = { graph: graph as unknown as AudioContext, destination: graph.destination, startAt };
        startAt = schedulePcm({ ...place, samples, sampleRate: 24_000, onEnded() {} })!.endAt;
      }
      const sound = (await graph.startRendering()).getChannelData(0);
      // Leaves out a millisecond at both ends, where silence borders on the sound. The seam
      // between the chunks stays inside.
      for (const level of sound.slice(0.026 * rate, (startAt - 0.001) * rate)) heard.add(level);
    }
    return [...heard];
  });
  assert.deepEqual(levels, [0.5]);
});

for (const [what, heldUpMs] of [
  ['a busy page has started too late', 0],
  ['a page starts too late because it is held up just then', 15],
] as const)
  test(`a chunk that ${what} is heard to its end, and only then the next one`, async (t) => {
    const { ui } = await openPage(t);
    const work = async ({ schedulePcm }: typeof playback, lagMs: number) => {
      const graph = new OfflineAudioContext(1, 48_000, 48_000);
      let lag = lagMs / 1000;
      // Its clock runs `lag` behind until `start` is called, as if the page were held up just
      // before. An end computed from an earlier reading would come 15 ms too soon.
      const heldUp = {
        createBuffer: graph.createBuffer.bind(graph),
        createBufferSource() {
          const source = graph.createBufferSource();
          source.start = (when) => {
            lag = 0;
            // `source.start` is this very override, so the real method has to come from the
            // prototype.
            AudioBufferSourceNode.prototype.start.call(source, when);
          };
          return source;
        },
        get currentTime() {
          return graph.currentTime - lag;
        },
      };
      void graph.suspend(0.1).then(() => {
        // The first chunk is 60 ms late when scheduled. It must still last its full 100 ms and
        // push the second one back.
        let startAt = graph.currentTime - 0.06;
        for (const samples of [2400, 2400].map((size) => new Int16Array(size).fill(16_384))) {
          const place = { graph: heldUp as unknown as AudioContext, destination: graph.destination, startAt };
          startAt = schedulePcm({ ...place, samples, sampleRate: 24_000, onEnded() {} })!.endAt;
        }
        return graph.resume();
      });
      const sound = (await graph.startRendering()).getChannelData(0);
      // At 48 kHz a millisecond is 48 samples. Two whole chunks give 200 ms, and an overlap would
      // be louder than 0.5.
      return { heardMs: sound.filter((level) => level !== 0).length / 48, loudest: Math.max(...sound) };
    };
    const { heardMs, loudest } = await ui.evaluate(work, heldUpMs);
    assert.deepEqual([heardMs, loudest], [200, 0.5]);
  });
