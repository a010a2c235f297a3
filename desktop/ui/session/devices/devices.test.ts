/*
 * Checks how outputs are recognized and how a microphone is opened. Tables of device labels go
 * through the name tests for cables, headphones and monitors, and variations of one good request
 * go through liveMixPlan. The microphone tests give openFixedGainMicrophone a fake source, so no
 * real device is touched: one fake refuses a single time, the other answers only after the
 * deadline.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { InputTrack } from '../../audio/playback/audio-graph.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { userMessage } from '../../messages/user-message.ts';
import { isBareCable } from './bare-cable.ts';
import { openFixedGainMicrophone } from './fixed-gain-microphone.ts';
import { liveMixPlan, type LiveMixRequest } from './live-mix-plan.ts';
import { areHeadphones, isMonitor } from './output-names.ts';

const mix = {
  liveMixEnabled: true,
  outputMode: 'voice',
  outputDeviceId: 'c',
  outputDeviceLabel: 'VB Cable',
  sinkSelectionSupported: true,
  sourceVolume: 2,
  translatedVolume: 1,
} as const;
/**
 * Each row changes the good request in at most one place. The pattern for the unchanged request
 * matches only an empty string, so a single error text fails it.
 */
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
    // A plan with errors must give the source no gain. The good request gives 1, although its
    // sourceVolume is 2.
    assert.equal(sourceGain, errors.length > 0 ? 0 : 1);
  });

/**
 * The second group holds near misses. "Voicemeeter Aux Input (VB-Audio Virtual Cable)" fits the
 * cable pattern and is ruled out by the mixer pattern, while "USB-C Cable Headset" has the word
 * cable but none of the forms that the pattern asks for.
 */
const outputs = {
  'a bare cable': [
    'CABLE Input (VB-Audio Virtual Cable)',
    'Default - CABLE In 16ch (VB-Audio Virtual Cable)',
    'CABLE-A Input (VB-Audio Cable A)',
    '扬声器 (VB-Audio Virtual Cable)',
    '直播 (VB-Audio Cable B)',
    'Hi-Fi Cable Input (VB-Audio Hi-Fi Cable)',
    'Line 1 (Virtual Audio Cable)',
    'BlackHole 2ch',
    '虚拟声卡',
  ],
  'perhaps heard in the room': [
    '7.1 Virtual Surround Speakers',
    '扬声器 (Virtual Audio for Headphones)',
    'VoiceMeeter Input (VB-Audio VoiceMeeter VAIO)',
    'Voicemeeter Aux Input (VB-Audio Virtual Cable)',
    '耳机 (USB-C Cable Headset)',
    '扬声器 (Realtek(R) Audio)',
    '虚拟 7.1 环绕声耳机',
  ],
};
for (const [kind, labels] of Object.entries(outputs))
  for (const label of labels)
    test(`"${label}" is ${kind}`, () => assert.equal(isBareCable(label), kind === 'a bare cable'));

test('headphones are known by their name, unless loudspeakers may be meant', () => {
  const labels = [
    '耳机 (USB Audio)',
    '默认 - 耳机 (USB Audio)',
    'Headset Earphone (HyperX)',
    '扬声器/耳机 (Realtek(R) Audio)',
    '扬声器 (G733 Headset)',
  ];
  // The fourth label names both kinds and the fifth calls a headset a loudspeaker, so neither may
  // count as headphones.
  assert.deepEqual(labels.map(areHeadphones), [true, true, true, false, false]);
});

test('monitors are known by the drivers of graphics cards', () => {
  const labels = [
    'LG ULTRAGEAR (NVIDIA High Definition Audio)',
    'DELL U2415 (AMD High Definition Audio Device)',
    'PHL 246E9Q (英特尔(R) 显示器音频)',
    '扬声器 (Realtek High Definition Audio)',
    '扬声器 (NVIDIA High Definition Audio)',
    'JBL Flip 6',
  ];
  // The driver alone does not decide: the fifth label has that of a graphics card but names a
  // loudspeaker, and must give false.
  assert.deepEqual(labels.map(isMonitor), [true, true, true, false, false, false]);
});

test('only a microphone that cannot fix its gain is asked a second time', async () => {
  const refusingOnce = (constraint: string) => {
    // The list holds one refusal and pop removes it, so the first call rejects and a second one
    // would get the stream.
    const refusals = [{ name: 'OverconstrainedError', constraint }];
    const stream = { getAudioTracks: () => [] };
    return { getUserMedia: async () => (refusals.length > 0 ? Promise.reject(refusals.pop()) : stream) };
  };
  // A refusal over autoGainControl leads to a second request with ideal in place of exact, hence
  // the compatible profile.
  const opened = await openFixedGainMicrophone(refusingOnce('autoGainControl'));
  assert.equal(opened.captureConstraintProfile, 'fixed-gain-compatible');
  // The fake would grant a second request here too. If one were made, the catch would not run, and
  // the value compared below would be an opened microphone instead of the error.
  const refused = await openFixedGainMicrophone(refusingOnce('deviceId'), 'unplugged').catch((error: Error) => error);
  assert.equal(userMessage(refused), SESSION_REFUSALS.chosenMicrophoneMissing);
});

test('a microphone that never answers is told of, and closed when it does at last', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const answer = Promise.withResolvers<{ getAudioTracks(): InputTrack[] }>();
  const opening = openFixedGainMicrophone({ getUserMedia: () => answer.promise });
  // This is the whole answer limit of the microphone module, passed on the mocked clock without
  // waiting.
  t.mock.timers.tick(15_000);
  await assert.rejects(opening, { message: SESSION_REFUSALS.microphoneHangs });
  const stop = t.mock.fn();
  answer.resolve({ getAudioTracks: () => [{ stop } as unknown as InputTrack] });
  // The late stream is released in a promise callback, so the event loop has to turn once before
  // the calls of stop are counted.
  await setImmediate();
  assert.equal(stop.mock.callCount(), 1);
});
