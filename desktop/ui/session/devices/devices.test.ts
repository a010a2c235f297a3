import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openFixedGainMicrophone } from './fixed-gain-microphone.ts';
import { liveMixPlan, type LiveMixRequest } from './live-mix-plan.ts';

const mix = {
  liveMixEnabled: true,
  outputMode: 'voice',
  outputDeviceId: 'c',
  outputDeviceLabel: 'VB Cable',
  sinkSelectionSupported: true,
  sourceVolume: 2,
  translatedVolume: 1,
} as const;
const refusals: [Partial<LiveMixRequest>, RegExp][] = [
  [{}, /^$/],
  [{ sinkSelectionSupported: false }, /当前运行环境不支持/],
  [{ availableOutputDeviceIds: ['other'] }, /当前不可用/],
  [{ outputDeviceLabel: '扬声器' }, /避免扬声器回授/],
];
for (const [difference, error] of refusals)
  test(`a live mix with ${JSON.stringify(difference)}`, () => {
    const { errors, sourceGain } = liveMixPlan({ ...mix, ...difference });
    assert.match(errors.join(), error);
    assert.equal(sourceGain, errors.length > 0 ? 0 : 1);
  });

test('only a microphone that cannot fix its gain is asked a second time', async () => {
  const refusingOnce = (constraint: string) => {
    const refusals = [{ name: 'OverconstrainedError', constraint }];
    return { getUserMedia: async () => (refusals.length > 0 ? Promise.reject(refusals.pop()) : 'stream') };
  };
  const opened = await openFixedGainMicrophone(refusingOnce('autoGainControl'));
  assert.equal(opened.captureConstraintProfile, 'fixed-gain-compatible');
  await assert.rejects(openFixedGainMicrophone(refusingOnce('deviceId'), 'unplugged'));
});
