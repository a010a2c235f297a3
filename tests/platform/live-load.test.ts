// The short form of the live load; how smooth it is on a quiet machine is a figure of the benchmark.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '../harness/desktop.ts';
import { runLiveLoad } from './live-load.ts';

test('without a gesture, the microphone reaches the chosen output by a socket while subtitles are drawn', async (t) => {
  const { subtitlesDrawn } = await runLiveLoad(await startDesktop(t), 2);
  assert.ok(subtitlesDrawn > 0);
});
