/*
 * Leads one sentence through the stages of the monitor with made-up times and checks the phase and
 * reason of each sample. Each stage is observed 20 seconds after the one before, and the samples
 * come 15 and 16 seconds after it, so the missing next stage is just overdue.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProgressPhase, ProgressStage } from '../../../src/shared/session-control/metrics/progress-point.ts';
import { PipelineStageMonitor, type PipelineState } from './pipeline-stage-monitor.ts';

const playing: PipelineState = {
  generation: 1,
  outputMode: 'voice',
  running: true,
  stopping: false,
  paused: false,
  reconnecting: false,
  splitTts: false,
  socketState: 'open',
  audioContextState: 'running',
  audioContextTimeMs: 0,
  pendingItems: 0,
  pendingChunks: 0,
  scheduledSources: 0,
  activePlayback: true,
  subtitleOnly: false,
};

/**
 * Each pair holds the stage just reached and the phase expected while the next one is missing.
 */
const road: [ProgressStage, ProgressPhase][] = [
  ['uploadedSpeech', 'provider-output-not-observed'],
  ['translation', 'provider-audio-not-observed'],
  ['providerAudio', 'playback-scheduling-not-observed'],
  ['scheduled', 'subtitle-request-not-observed'],
  ['subtitle', 'flowing'],
];

test('a sentence that is stuck names the stage that it has not reached, once, and then its recovery', () => {
  const monitor = new PipelineStageMonitor(0);
  for (const [index, [stage, phase]] of road.entries()) {
    const nowMs = 20_000 * index;
    monitor.observe(stage, nowMs);
    assert.partialDeepStrictEqual(monitor.sample(nowMs + 15_000, playing), {
      phase,
      reason: phase === 'flowing' ? 'recovery' : 'anomaly',
    });
    // The phase is the same a second later, so it must not be reported as new.
    assert.equal(monitor.sample(nowMs + 16_000, playing).reason, 'periodic');
  }
});
