/*
 * Runs the settings page in a browser and checks how it finds, opens and follows sound devices.
 * Most tests replace `enumerateDevices` or `getUserMedia` in the page, call the panels through
 * `rig.evaluate`, and compare the settings, the message line or the calls that reached the host.
 * The callbacks run inside the page, so they see nothing of the test's own variables: what they
 * need is passed as an argument, and the result comes back as plain data. Several tests rest on
 * what an earlier refresh has remembered, so the order of their device lists is part of the case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { settingsPageTests } from '../testing/settings-page.ts';

const openSettings = settingsPageTests();

// `openMicrophone` tries the saved id and then, when no device answers to it, the empty one. The
// empty id is therefore an answer, while null means that nothing has been heard yet.
test('in the place of an unplugged microphone the default one is heard, under the empty id; what was chosen stays chosen', async (t) => {
  const { page, rig } = await openSettings(t);
  assert.equal(await rig.evaluate(({ panels }) => panels.heardMicrophoneId()), null);
  await rig.evaluate(({ state }) => state.settings.patch({ microphoneId: 'unplugged', outputDeviceId: 'cable' }));
  await rig.evaluate(({ panels }) => panels.refreshAudioDevices(true));
  await page.waitForFunction(({ panels }) => panels.heardMicrophoneId() === '', rig);
  // The meter may hear the microphone before the lists have been read.
  await page.waitForSelector('#device-permission:has-text("已授权")', { state: 'attached' });
  // The fallback opens another stream but leaves the settings as they are, so the seller's own
  // microphone is used again once it is back.
  const { microphoneId, outputDeviceId } = await rig.evaluate(({ panels }) => panels.collectSettings());
  assert.deepEqual([microphoneId, outputDeviceId], ['unplugged', 'cable']);
});

test('a microphone that does not open is in the log, for a problem report', async (t) => {
  const { rig, host } = await openSettings(t);
  await rig.evaluate(async ({ panels }) => {
    // `NotAllowedError` is not among the names that `openMicrophone` takes for a missing device,
    // so it is thrown on without a second try.
    navigator.mediaDevices.getUserMedia = async () => {
      throw new DOMException('Permission denied by system', 'NotAllowedError');
    };
    // The refresh rejects because the id that failed is still the chosen one. Only the log matters
    // here, so the failure is swallowed.
    await panels.refreshAudioDevices(true).catch(() => {});
  });
  // The panel does not await `recordEvent`, so the call has to be waited for.
  const [type, detail] = await host.untilCalled('recordEvent');
  assert.equal(type, 'microphone.open_failed');
  // The log holds the sentence made by `userMessage`, not the text of the exception.
  assert.match(JSON.stringify(detail), /没有使用麦克风的权限/);
});

test('the microphone is heard also while the default output takes no sound', async (t) => {
  const { page, rig } = await openSettings(t);
  await rig.evaluate(({ panels }) => {
    // A context made without a `sinkId` is suspended at once and processes no sound, as if the
    // default output were stuck. The class extends the browser's own `AudioContext`, because the
    // name is read before the assignment replaces it.
    window.AudioContext = class extends AudioContext {
      constructor(options?: AudioContextOptions) {
        super(options);
        if (!options || !('sinkId' in options)) void this.suspend();
      }
    };
    return panels.refreshAudioDevices(true);
  });
  // Only `onHeard` of the level meter sets this id, so the wait ends only if the meter's context
  // still runs.
  await page.waitForFunction(({ panels }) => panels.heardMicrophoneId() !== null, rig);
});

test('a headset in another port stays chosen, and its microphone also when another one has taken its place meanwhile', async (t) => {
  const { rig } = await openSettings(t);
  const ids = await rig.evaluate(async ({ panels, state: { live, settings } }) => {
    let moves = 0;
    // Counts how often the session is told that its output has gone, which `followIntoOtherPort`
    // does when the output id moves.
    live.attachSession({ noteOutputDeviceLost: () => moves++ } as never);
    // Lists each name both as microphone and as output, reads the lists without opening a
    // microphone, and returns both chosen ids, the missing microphone and the moves so far.
    async function list(...names: [deviceId: string, label: string][]) {
      const devices = ['audioinput', 'audiooutput'].flatMap((kind) =>
        names.map(([deviceId, label]) => ({ kind, deviceId, label, groupId: deviceId })),
      );
      navigator.mediaDevices.enumerateDevices = async () => devices as unknown as MediaDeviceInfo[];
      await panels.refreshAudioDevices(false);
      const { microphoneId, outputDeviceId } = panels.collectSettings();
      return [microphoneId, outputDeviceId, settings.missingMicrophoneId, moves];
    }
    settings.patch({ microphoneId: 'port-1', outputDeviceId: 'port-1' });
    // This result is dropped, but the call is needed: it lets the known devices remember the name
    // that belongs to `port-1`.
    await list(['port-1', '麦克风 (USB Audio Device)']);
    await list();
    // After an empty list the headset is back with "2- " in its name. Both choices move from
    // `port-1` to `port-2`, and the session is told once.
    const chosen = await list(['port-2', '麦克风 (2- USB Audio Device)']);
    // Now the laptop's microphone has taken the place of the headset, which is noted as missing.
    // When the headset returns in `port-1`, the output and the missing id follow it, the chosen
    // microphone stays `laptop`, and the moves reach 2.
    settings.patch({ microphoneId: 'laptop' });
    settings.noteMissingMicrophone('port-2');
    return [chosen, await list(['laptop', '麦克风阵列'], ['port-1', '麦克风 (USB Audio Device)'])];
  });
  assert.deepEqual(ids, [
    ['port-2', 'port-2', null, 1],
    ['laptop', 'port-1', 'port-1', 2],
  ]);
});

test('a microphone that was away for an evening is known in another port after a restart, unless there were two alike', async (t) => {
  const { ui } = await openSettings(t);
  /** Starts anew, with these listed, and returns the one that a start will take back. */
  const restart = (...labels: string[]) =>
    ui.evaluate(async (page, names) => {
      // The id is made from the label, so another port means another id, and the expected values
      // can be written out from the names.
      const listed = names.map((label) => ({ kind: 'audioinput', deviceId: `id of ${label}`, label, groupId: label }));
      navigator.mediaDevices.enumerateDevices = async () => listed as unknown as MediaDeviceInfo[];
      // New panels are started in the same page: what the old ones held in variables is gone, and
      // what is in `localStorage` stays.
      const { state } = await page.startSettingsPanels(page);
      return state.settings.missingMicrophoneId;
    }, labels);
  const [first, second, third] = ['麦克风 (USB Audio)', '麦克风 (2- USB Audio)', '麦克风 (3- USB Audio)'] as const;
  await restart('麦克风阵列', first);
  // Puts the first microphone down as missing, under the key from which the next start reads it.
  await ui.evaluate((_, id) => localStorage.setItem('tingfan.missing-microphone.v1', id), `id of ${first}`);
  // With nothing similar listed, the missing id stays as it was. In the next step the second name
  // is the only match, and the id moves to it.
  assert.equal(await restart('麦克风阵列'), `id of ${first}`);
  assert.equal(await restart('麦克风阵列', second), `id of ${second}`);
  // Both are listed at once here, so they are known to be two devices. The third name could then
  // belong to either, and the missing id must not move to it.
  await restart(first, second);
  assert.equal(await restart('麦克风阵列', third), `id of ${second}`);
});

test('whoever confirmed the route for the system’s output is asked again once that is another device', async (t) => {
  const { rig } = await openSettings(t);
  const confirmed = await rig.evaluate(async ({ panels }) => {
    async function isConfirmedFor(name: string): Promise<boolean> {
      // The id is `default` each time and only the label tells which device is behind it, so a
      // confirmation tied to the id alone would wrongly survive the change.
      const output = { kind: 'audiooutput', deviceId: 'default', label: `默认 - ${name}`, groupId: name };
      navigator.mediaDevices.enumerateDevices = async () => [output] as unknown as MediaDeviceInfo[];
      await panels.refreshAudioDevices(false);
      return panels.audioRoutingWizard.completed();
    }
    // The list must be read before confirming, because the confirmation is kept for the output
    // that is known at that moment.
    await isConfirmedFor('扬声器');
    panels.audioRoutingWizard.confirm();
    // The three steps run in this order. Speakers still count, the headset does not, and back on
    // the speakers the earlier confirmation holds again.
    return [await isConfirmedFor('扬声器'), await isConfirmedFor('耳机'), await isConfirmedFor('扬声器')];
  });
  assert.deepEqual(confirmed, [true, false, true]);
});

test('whoever confirmed the route on the system’s own speakers is asked once more when the system plays elsewhere', async (t) => {
  const { rig } = await openSettings(t);
  const confirmed = await rig.evaluate(async ({ panels, state }) => {
    async function isConfirmedWhileSystemUses(name: string): Promise<boolean> {
      // The chosen output stays `speakers` throughout; only the device behind `default` changes.
      const outputs = { default: `默认 - ${name}`, speakers: '扬声器', headset: '耳机' };
      const devices = Object.entries(outputs).map(([deviceId, label]) => ({ kind: 'audiooutput', deviceId, label }));
      navigator.mediaDevices.enumerateDevices = async () => devices as unknown as MediaDeviceInfo[];
      await panels.refreshAudioDevices(false);
      return panels.audioRoutingWizard.completed();
    }
    state.settings.patch({ outputDeviceId: 'speakers' });
    await isConfirmedWhileSystemUses('扬声器');
    panels.audioRoutingWizard.confirm();
    const first = [await isConfirmedWhileSystemUses('扬声器'), await isConfirmedWhileSystemUses('耳机')];
    // This second confirmation is given while the system plays on the headset and the voice on the
    // speakers. It covers both situations, so the second pair is true twice, where the first pair
    // turned false.
    panels.audioRoutingWizard.confirm();
    return [first, [await isConfirmedWhileSystemUses('扬声器'), await isConfirmedWhileSystemUses('耳机')]];
  });
  assert.deepEqual(confirmed, [
    [true, false],
    [true, true],
  ]);
});

test('a device has the name that the streaming software shows, without what the browser adds', async (t) => {
  const { rig } = await openSettings(t);
  const names = await rig.evaluate(async ({ panels }) => {
    // Only the bracket at the very end may go: "(08bb:2902)" and "(Bluetooth)" are cut, while "(2-
    // USB Audio CODEC)" and "(AirPods Pro)" belong to the name and stay.
    const labels = ['默认 - 扬声器 (2- USB Audio CODEC) (08bb:2902)', '耳机 (AirPods Pro) (Bluetooth)'];
    // The label serves as id as well, since `fillDeviceSelect` leaves out devices with an empty
    // id.
    const devices = labels.map((label) => ({ kind: 'audiooutput', deviceId: label, label, groupId: '' }));
    navigator.mediaDevices.enumerateDevices = async () => devices as unknown as MediaDeviceInfo[];
    await panels.refreshAudioDevices(false);
    return [...document.querySelectorAll('#output-select option')].map(({ textContent }) => textContent);
  });
  assert.deepEqual(names, ['系统默认输出', '默认 - 扬声器 (2- USB Audio CODEC)', '耳机 (AirPods Pro)']);
});

test('a microphone that opens after the meter was stopped is released', async (t) => {
  const { rig } = await openSettings(t);
  const states = await rig.evaluate(async ({ panels }) => {
    // The stream is opened beforehand, so that the test holds the very tracks the panel will
    // receive.
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    navigator.mediaDevices.getUserMedia = async () => stream;
    // Not awaited on purpose: the refresh takes its meter signal before its first wait, so the
    // stop on the next line ends that signal while the microphone is still opening. The stream
    // then arrives too late and has to be released.
    const read = panels.refreshAudioDevices(true);
    panels.stopMicrophoneLevelMeter();
    await read;
    return stream.getTracks().map(({ readyState }) => readyState);
  });
  assert.deepEqual(states, ['ended']);
});

test('nobody is listened to any more once the microphone was unplugged, also when it is back', async (t) => {
  const { rig } = await openSettings(t);
  const listening = await rig.evaluate(async ({ panels }) => {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    navigator.mediaDevices.getUserMedia = async () => stream;
    await panels.refreshAudioDevices(true);
    const before = panels.levelMeterRuns();
    // Stands for pulling the plug: the listener on the track ends the meter.
    stream.getAudioTracks()[0]!.dispatchEvent(new Event('ended'));
    // A refresh without permission opens no microphone, so the meter stays ended although the
    // device can be listed again.
    await panels.refreshAudioDevices(false);
    return [before, panels.levelMeterRuns()];
  });
  assert.deepEqual(listening, [true, false]);
});

test('no microphone is a count of 0, and is told; a refused permission is a failure that leaves the button alive', async (t) => {
  const { page, rig } = await openSettings(t);
  const failWith = (name: string) =>
    page.evaluate((kind) => {
      // With an empty list the result depends only on the name of the error. `NotFoundError` means
      // no microphone and lets the refresh finish with 0; `NotAllowedError` makes it reject.
      navigator.mediaDevices.enumerateDevices = async () => [];
      navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('refused', kind));
    }, name);
  await failWith('NotFoundError');
  assert.equal((await rig.evaluate(({ panels }) => panels.refreshAudioDevices(true))).microphoneCount, 0);
  await rig.evaluate(({ panels }) => panels.readAudioDevicesFromButton());
  assert.equal(await page.textContent('#runtime-message'), SESSION_REFUSALS.microphoneMissing);
  await failWith('NotAllowedError');
  await rig.evaluate(({ panels }) => panels.readAudioDevicesFromButton());
  assert.equal(await page.textContent('#mic-summary'), '权限失败');
  // The button is disabled while the devices are read, and must come back after a failure too, or
  // the seller could not try again.
  assert.equal(await page.isEnabled('#device-button'), true);
});

test('during a session the loss and the return of the output are each told once, and the wizard changes nothing', async (t) => {
  const { page, rig, host } = await openSettings(t);
  const told = await rig.evaluate(async ({ panels, state }) => {
    const reply = { id: 's', historyAvailable: true, translationTuning: null, aiOpeningText: null };
    state.settings.patch({ outputDeviceId: 'cable' });
    // A real result serves as the base; below, only `outputDeviceIds` is replaced, to let the
    // cable come and go.
    const read = await panels.refreshAudioDevices(false);
    const line = document.querySelector('#runtime-message')!;
    let losses = 0;
    state.live.attachSession({ noteOutputDeviceLost: () => losses++ } as never);
    // In the live mix the viewers hear the seller through the app, also without a translated voice.
    const sales = [{}, { outputMode: 'subtitles', liveMixEnabled: true }, { outputMode: 'subtitles' }] as const;
    // The first sale takes the loaded settings as they are, the second has only the live mix, and
    // the third has neither voice nor mix, so `watchOutputDevice` returns before it looks at the
    // output.
    const lines = sales.map((sale) => {
      state.live.acceptStart(reply, { ...state.settings.loaded, ...sale }, state.live.apiConnectionPlan);
      state.live.goLive({} as never, { epochMs: 1, monotonicMs: 1 });
      // Present, gone, still gone, back, still there: only the second and fourth steps differ from
      // the state noted before, so only they write a line. Three characters of it are enough to
      // tell loss from return.
      return [['cable'], [], [], ['cable'], ['cable']].map((outputDeviceIds) => {
        line.textContent = '';
        panels.watchOutputDevice({ ...read, outputDeviceIds });
        return line.textContent.slice(6, 9);
      });
    });
    state.settings.patch({ outputDeviceId: '' });
    return { lines, losses };
  });
  const eachOnce = ['', '不见了', '', '已重新', ''];
  // Two losses, one for each sale that plays something on the output; the subtitles alone add
  // none.
  assert.deepEqual(told, { lines: [eachOnce, eachOnce, ['', '', '', '', '']], losses: 2 });

  const beforeTheDevicesAreRead = await rig.evaluate(({ panels }) => {
    panels.audioRoutingWizard.open();
    // Read in the same step as `open`, before the wizard's asynchronous listing can have filled
    // the outputs.
    return document.querySelector('.routing-outputs')!.textContent;
  });
  assert.equal(beforeTheDevicesAreRead, '');
  await page.locator('.routing-output').nth(1).click();
  await page.getByText('请先结束当前翻译，再修改声音设置。').waitFor();
  // The click on the second output is refused: the first stays checked, and nothing is saved at
  // the host.
  assert.equal(await page.locator('.routing-output input').first().isChecked(), true);
  assert.deepEqual(host.calls('saveSettings'), []);
});

test('during a session, it is told when the voice and the system’s sound part, or move together, and else nothing', async (t) => {
  const { rig } = await openSettings(t);
  const told = await rig.evaluate(async ({ panels, state }) => {
    const line = document.querySelector('#runtime-message')!;
    // Gives the system's output a new name, while the cable and the speakers stay listed, and
    // returns what the watch wrote about it.
    async function plugIn(label: string): Promise<string> {
      const devices = Object.entries({ default: label, cable: 'CABLE Input', speakers: '扬声器' }).map(
        ([deviceId, name]) => ({ deviceId, groupId: '', kind: 'audiooutput', label: name }) as MediaDeviceInfo,
      );
      navigator.mediaDevices.enumerateDevices = async () => devices;
      line.textContent = '';
      panels.watchOutputDevice(await panels.refreshAudioDevices(false));
      return line.textContent;
    }
    state.settings.patch({ outputDeviceId: '' });
    // The system's output changes here too, but no session is running, so both lines stay empty.
    const lines = [await plugIn('默认 - 耳机'), await plugIn('默认 - 扬声器')];
    const reply = { id: 's', historyAvailable: true, translationTuning: null, aiOpeningText: null };
    state.live.acceptStart(reply, state.settings.loaded, state.live.apiConnectionPlan);
    state.live.goLive({} as never, { epochMs: 1, monotonicMs: 1 });
    // The first call repeats the last name and tells nothing. The second moves the system to the
    // headset, and the voice with it, because no output of its own is chosen.
    lines.push(await plugIn('默认 - 扬声器'), await plugIn('默认 - 耳机'));
    state.settings.patch({ outputDeviceId: 'cable' });
    // The voice goes to the cable, which was not behind the system's output before, so the change
    // does not concern it.
    lines.push(await plugIn('默认 - 扬声器'));
    state.settings.patch({ outputDeviceId: 'speakers' });
    // The system leaves the speakers on which the voice stays, and that is told. Its return is
    // not, because the voice was not on the headset it left.
    return [...lines, await plugIn('默认 - 耳机'), await plugIn('默认 - 扬声器')];
  });
  assert.deepEqual(told, ['', '', '', LIVE_NOTICES.outputFollowed.running, '', LIVE_NOTICES.outputStayed.running, '']);
});

test('an output that cannot take the seller’s own voice ends the live mix, and says so', async (t) => {
  const { page, rig } = await openSettings(t);
  const choose = (label: string) =>
    rig.evaluate(async ({ panels, state }, name) => {
      // The id is `chosen` both times, so only the label can decide whether the device is a
      // virtual one.
      document.querySelector('#output-select')!.replaceChildren(new Option(name, 'chosen'));
      await panels.saveOutputDevice('chosen');
      return state.settings.loaded.liveMixEnabled;
    }, label);
  await rig.evaluate(({ panels }) => panels.saveSettingsPatch({ liveMixEnabled: true }));
  // A virtual device keeps the mix, without a word about the seller's own voice. The speakers then
  // switch it off in the same save and explain it.
  assert.equal(await choose('CABLE Input'), true);
  assert.doesNotMatch((await page.textContent('#runtime-message'))!, /原声/);
  assert.equal(await choose('扬声器'), false);
  assert.match((await page.textContent('#runtime-message'))!, /^你的原声不再混入译音输出/);
});
