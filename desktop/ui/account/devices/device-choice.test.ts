/*
 * Checks the choice of devices against lists written by hand: which microphone is taken, which
 * output plays locally, whether a device in another port is known again, and which input hears a
 * virtual cable. Small builders make the listed entries, and tables of cases become one test per
 * row, so that a failure names its row. The choosing functions get the whole list as an argument
 * and can be tested in any order. `KnownDevices` carries what it has noted from one call to the
 * next, so the steps of its test depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isHeadphonesLabel } from '../../session/devices/output-names.ts';
import {
  cableInputOf,
  captureNote,
  chooseLocalPlayback,
  choosePhysicalMicrophone,
  isPhysicalMicrophoneLabel,
  KnownDevices,
  type ListedDevice,
} from './device-choice.ts';

/**
 * Without a `groupId` a device forms a group of its own, as if it sat on a separate sound card.
 */
const input = (deviceId: string, label: string, groupId = deviceId): ListedDevice => ({
  kind: 'audioinput',
  deviceId,
  label,
  groupId,
});
const output = (deviceId: string, label: string): ListedDevice => ({ ...input(deviceId, label), kind: 'audiooutput' });
const [desk, headset, cable] = [input('desk', '桌面麦克风'), input('headset', '耳麦'), input('cable', 'CABLE Output')];

/**
 * Two inputs of one card share the group "card", so the group alone can't decide between them and
 * the label has to.
 */
const [mix, jack] = [input('mix', '立体声混音 (Realtek)', 'card'), input('jack', '麦克风 (Realtek)', 'card')];

/**
 * Each row holds the test's name, the listed devices, the saved id and the expected id. In the
 * second row "gone" isn't listed, but the default's label ends with " - 耳麦" and shares the group
 * "headset", so the headset wins although the desk microphone comes first. In the row with names
 * that end alike, "耳机麦克风 (Realtek)" does end with the jack's name, but not with " - " before it.
 */
const microphones = [
  ['the saved one', [desk, headset], 'headset', 'headset'],
  ['the one behind the default', [input('default', '默认 - 耳麦', 'headset'), desk, headset], 'gone', 'headset'],
  [
    'the one for calls, where the seller has chosen that',
    [input('default', '默认 - 耳麦', 'headset'), input('communications', '通讯 - 桌面麦克风', 'desk'), headset, desk],
    'communications',
    'desk',
  ],
  ['no other input of its sound card', [input('default', '默认 - 麦克风 (Realtek)', 'card'), mix, jack], '', 'jack'],
  [
    'no other one, although its name ends alike',
    [input('default', '默认 - 耳机麦克风 (Realtek)', 'card'), jack, input('headset', '耳机麦克风 (Realtek)', 'card')],
    'default',
    'headset',
  ],
  ['the first, when the default is a cable', [input('default', 'CABLE Output', 'cable'), cable, desk], '', 'desk'],
  [
    'one that hears the seller, when the default is what the computer plays',
    [
      input('default', 'Default - Стерео микшер (Realtek)', 'card'),
      input('mix', 'Стерео микшер (Realtek)', 'card'),
      desk,
    ],
    '',
    'desk',
  ],
  ['what the computer plays, when the seller has chosen that', [mix, jack], 'mix', 'mix'],
  ['never a saved cable', [cable, desk], 'cable', 'desk'],
  ['none without a name', [input('hidden', ''), output('speakers', '扬声器')], '', null],
] as const;
for (const [name, devices, savedId, chosen] of microphones)
  test(`the physical microphone is ${name}`, () => assert.equal(choosePhysicalMicrophone(devices, savedId), chosen));

test('a device is known again in another port, but not where there were two of its model', () => {
  const first = input('port-1', '麦克风 (USB Audio Device)');
  const moved = input('port-2', '麦克风 (2- USB Audio Device)');
  const known = new KnownDevices('inputs');
  known.note([desk, first]);
  // Nothing of the same model is listed, so the id comes back unchanged.
  assert.equal(known.idNow('port-1', [desk]), 'port-1');
  // Without its "2- " the new label equals the noted one, and it is the only match.
  assert.equal(known.idNow('port-1', [desk, moved]), 'port-2');
  // Doesn't count as two of one model, although "port-1" is still remembered: only devices within
  // the same listing are compared.
  known.note([desk, moved]);
  assert.equal(known.idNow('port-2', [desk, first]), 'port-1');
  assert.equal(known.idNow('unknown', [desk, moved]), 'unknown');
  const helpers = input('port-3', '麦克风 (3- USB Audio Device)');
  // Here two of the model are listed at once, which marks the model for good. The next listing,
  // without either of them, doesn't lift the mark, so a single match is no longer enough below.
  known.note([desk, first, helpers]);
  known.note([desk]);
  // Their hub is in another port, and has given back only one of them so far.
  assert.equal(known.idNow('port-1', [desk, input('port-4', '麦克风 (4- USB Audio Device)')]), 'port-1');
});

/**
 * The key is also the expected answer. The word "virtual" in a headset's name must not turn it
 * into a virtual device.
 */
const inputs = {
  microphone: [
    '麦克风 (HyperX Virtual Surround Sound)',
    '虚拟 7.1 声道耳麦',
    '头戴式耳机 (Andi的AirPods)',
    'Grundig USB',
  ],
  'virtual device': ['Line 1 (Virtual Audio Cable)', 'Webcam 1 (NDI Webcam Audio)', 'VoiceMeeter Output', '虚拟声卡'],
};
for (const [kind, labels] of Object.entries(inputs))
  for (const label of labels)
    test(`"${label}" is a ${kind}`, () => assert.equal(isPhysicalMicrophoneLabel(label), kind === 'microphone'));

test('local playback takes the saved real output, else the default one, else one with a sound, and never a cable or an alias', () => {
  // Refused for different reasons: the first two by their ids, which don't name one device, and
  // the cable by its label.
  const unusable = [
    { id: '', label: '系统默认输出' },
    { id: 'communications', label: '通讯 - 耳机' },
    { id: 'cable', label: 'CABLE Input' },
  ];
  const monitor = { id: 'monitor', label: 'DELL U2419H (NVIDIA High Definition Audio)' };
  const all = [...unusable, monitor, { id: 'speakers', label: '扬声器' }, { id: 'phones', label: '耳机' }];
  assert.equal(chooseLocalPlayback(all, 'phones'), 'phones');
  // The saved cable is refused and no default is listed, so the name decides: the speakers win
  // over the monitor that stands before them.
  assert.equal(chooseLocalPlayback(all, 'cable'), 'speakers');
  // The device behind the default wins over the speakers, which come earlier in the list.
  assert.equal(chooseLocalPlayback([{ id: 'default', label: '默认 - 耳机' }, ...all], ''), 'phones');
  assert.equal(chooseLocalPlayback([{ id: 'default', label: '默认 - CABLE Input' }, ...all], ''), 'speakers');
  // A monitor is still taken when nothing else is usable.
  assert.equal(chooseLocalPlayback([...unusable, monitor], ''), 'monitor');
  assert.equal(chooseLocalPlayback(unusable, ''), null);
});

const namesAbroad = [
  ['Altavoces (Realtek(R) Audio)', 'Auriculares (Realtek(R) Audio)'],
  ['스피커 (Realtek(R) Audio)', '헤드폰 (Realtek(R) Audio)'],
  ['スピーカー (Realtek(R) Audio)', 'ヘッドホン (Realtek(R) Audio)'],
  ['Haut-parleurs (Realtek(R) Audio)', 'Casque (Realtek(R) Audio)'],
] as const;
for (const [speakers, headphones] of namesAbroad)
  test(`"${speakers}" is known from a monitor, and "${headphones}" from both`, () => {
    const monitor = { id: 'monitor', label: 'DELL U2419H (NVIDIA High Definition Audio)' };
    // With a cable as the default, only the name is left to decide. The monitor is listed first,
    // so "room" is chosen only if its foreign label is recognised.
    const cableAsDefault = { id: 'default', label: 'Default - CABLE Input' };
    assert.equal(chooseLocalPlayback([cableAsDefault, monitor, { id: 'room', label: speakers }], ''), 'room');
    assert.deepEqual([monitor.label, speakers, headphones].map(isHeadphonesLabel), [false, false, true]);
  });

test('only a cable has another end, and it is that of the same cable', () => {
  // The input of cable A is listed before that of cable B, so taking the first cable found would
  // fail.
  const devices = [
    output('default', '默认 - CABLE-B Input (VB-Audio Cable B)'),
    output('into-b', 'CABLE-B Input (VB-Audio Cable B)'),
    input('from-a', 'CABLE-A Output (VB-Audio Cable A)'),
    input('from-b', 'CABLE-B Output (VB-Audio Cable B)'),
    output('headset-out', '耳麦'),
    headset,
  ];
  assert.equal(cableInputOf(devices, 'into-b'), 'from-b');
  // The "默认 - " is removed before the names are compared, so the default leads to the same input.
  assert.equal(cableInputOf(devices, 'default'), 'from-b');
  // An input with the same label is listed, yet the answer is null, because the output isn't
  // virtual.
  assert.equal(cableInputOf(devices, 'headset-out'), null);
  assert.match(captureNote('默认 - CABLE-B Input (VB-Audio Cable B)', true), /「CABLE-B Output \(VB-Audio Cable B\)」/);
});
