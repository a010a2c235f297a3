/*
 * Runs whole sessions against scripted providers, fake audio graphs and a clock that the test
 * moves, and checks what viewers hear and read when a voice, a device or a connection fails. A
 * test starts a `SessionRig`, sends sentences through `say`, `speak` or the provider's socket,
 * breaks something and lets time pass with `wait`. It then compares what the rig has collected:
 * spoken sentences, overlays, messages and recorded events. Sentences carry numbers, so one that
 * is lost, doubled or out of place shows in a plain list. Order matters when something is broken:
 * a service is marked as down before its socket hangs up, and a graph is prepared before the step
 * that creates it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { VOICE_AWAY_CODE } from '../../../src/shared/providers/realtime-events.ts';
import { subtitleVisualBudget, visualWidth } from '../../audio/cues/cue-boundaries.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { userMessage } from '../../messages/user-message.ts';
import type { FakeLiveGraph } from '../testing/fake-media.ts';
import { numberIn, translationOf } from '../testing/numbered-sentences.ts';
import { qwenFrames } from '../testing/qwen-turn.ts';
import { volcengineFrames, type FarSocket } from '../testing/scripted-provider.ts';
import { platformTextRig, QWEN, ROADS, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';

/**
 * The event that tells a test that the session has stopped waiting for the separate voice and has
 * turned to subtitles.
 */
const GAVE_WAY = 'volcengine.tts.output_temporarily_unavailable';

/**
 * These frames carry no sentence id. Passed to one `receive`, they arrive as a backlog, with no
 * time between them.
 */
const finalsOf = (...sentences: number[]) =>
  sentences.map((sentence) => ({ type: 'translation.done', text: translationOf(sentence) }));

/** The separate voice was away for these sentences, and is back before their subtitles were read. */
async function afterLostVoice(...unheard: number[]): Promise<SessionRig> {
  const rig = await new SessionRig(VOLCENGINE).start();
  const { provider } = rig;
  provider.down.voice = true;
  provider.voiceSockets[0]!.hangUp();
  while (rig.recorded(GAVE_WAY).length === 0) await rig.wait(100);
  // Emptied after the session has given way and before the unheard sentences arrive, so the list
  // that a test reads begins with them.
  rig.overlays.length = 0;
  provider.socket.receive(...finalsOf(...unheard));
  provider.down.voice = false;
  while (rig.session.standingFault) await rig.wait(100);
  return rig;
}

test('without its separate voice a session goes on with subtitles, and the voice returns by itself', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // Down before the hang-up; otherwise the session could connect again at once and would have no
  // reason to give way.
  rig.provider.down.voice = true;
  rig.provider.voiceSockets[0]!.hangUp();
  await rig.say(2);
  while (rig.recorded(GAVE_WAY).length === 0) await rig.wait(100);
  await rig.wait(3000);
  assert.equal(rig.overlays.at(-1)?.translation, translationOf(2));
  assert.equal(rig.session.standingFault, 'voiceUnavailable');
  rig.provider.down.voice = false;
  await rig.wait(12_000);
  assert.equal(rig.session.standingFault, null);
  await rig.say();
  await rig.stop();
  // Sentences 1 and 2 fell into the outage and were shown as subtitles. They are not spoken
  // afterwards, so the voice resumes with 3.
  assert.deepEqual(rig.spoken, [3]);
  assert.equal(rig.recorded(GAVE_WAY).length, 1);
});

test('the seller reads that the separate voice reconnects only until it is back', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  await rig.speak();
  await rig.wait(500);
  rig.provider.voiceSockets[0]!.hangUp();
  await rig.wait(3000);
  // The reconnecting notice may stand anywhere among the messages, but the last one has to say
  // that the voice connection is restored. A notice that stayed last would mislead the seller.
  assert.ok(rig.messages.includes(LIVE_NOTICES.voiceReconnecting.running));
  assert.match(rig.messages.at(-1)!, /译音连接已恢复/);
  await rig.stop();
});

test('the seller also reads that the separate voice is back when it connects for the first time after an outage', async () => {
  const rig = new SessionRig(VOLCENGINE);
  const { down } = rig.provider;
  down.translation = down.voice = true;
  // The start resolves although translation and voice are both down. The translation comes back
  // first, which leaves the voice as the one thing still awaited when the notice is checked.
  await rig.until(rig.begin());
  down.translation = false;
  while (rig.session.translationRecoveryState.reconnecting) await rig.wait(100);
  await rig.wait(300);
  assert.equal(userMessage(rig.messages.at(-1)), LIVE_NOTICES.voiceReconnecting.running);
  down.voice = false;
  await rig.wait(3000);
  assert.match(rig.messages.at(-1)!, /译音连接已恢复/);
  await rig.stop();
});

test('that the separate voice is behind hides no notice from the seller', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.separateVoiceMs = 8000;
  rig.provider.socket.receive(...finalsOf(1, 2, 3));
  await rig.wait(20_000);
  // The seller has to be told by how many seconds the voice lags. The number is left open, and the
  // message may be followed by others.
  assert.match(rig.messages.join(), /译音落后约 \d+ 秒/);
  assert.deepEqual(rig.notices, []);
  await rig.stop();
});

test('a separate voice that was lost with the whole line speaks every sentence when the translation returns', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const { down, socket, voiceSockets } = rig.provider;
  await rig.speak();
  down.voice = down.translation = true;
  socket.hangUp();
  // The voice ends with an error frame here and not with a hang-up, so the session has to take the
  // error as a loss too.
  voiceSockets[0]!.receive({ type: 'error', error: { message: 'The connection was lost' } });
  // With the translation down as well, these four have no text yet that could go out as subtitles.
  // They are translated after the return, so unlike in an outage of the voice alone they are still
  // due to be spoken.
  for (let sentence = 0; sentence < 4; sentence++) await rig.speak();
  await rig.wait(20_000);
  down.voice = down.translation = false;
  await rig.wait(20_000);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5]);
});

test('a Qwen voice that cannot be played gives way to subtitles until the next connection, and that is told', async () => {
  const rig = await new SessionRig(QWEN).start();
  const [graph] = rig.graphs;
  graph!.refusesToStart = true;
  await rig.say();
  // The graph works again before the second sentence. That sentence 2 stays unspoken all the same
  // shows that the fallback holds for the rest of the connection, not just for the sentence that
  // failed.
  graph!.refusesToStart = false;
  await rig.say();
  assert.equal(rig.shown.session, '已安全降级为仅字幕');
  assert.deepEqual(rig.spoken, []);
  assert.match(rig.overlays.at(-1)?.translation ?? '', /Item 2/);
  assert.equal(rig.session.standingFault, 'voiceStopped');
  rig.provider.socket.hangUp();
  await rig.wait(2000);
  assert.equal(rig.session.standingFault, null);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [3]);
});

/**
 * A function, so that the rejection arises when the graph is asked. A promise rejected in advance
 * would count as unhandled before anything awaited it.
 */
const refuse = () => Promise.reject(new Error('refused'));
/**
 * Each row holds the words for the title, the way to break the graph and the message expected. The
 * last case rejects nothing: the graph merely reports that it is suspended, so the session has to
 * look at the state as well.
 */
const brokenOutputs: [string, (graph: FakeLiveGraph) => unknown, RegExp][] = [
  ['is gone', (graph) => (graph.setSinkId = refuse), /所选同传声音输出设备无法打开/],
  ['cannot be started', (graph) => (graph.resume = refuse), /播放通道无法启动/],
  ['stays suspended', (graph) => (graph.state = 'suspended'), /仍处于暂停状态/],
];
for (const [what, breakGraph, message] of brokenOutputs)
  test(`an output device that ${what} fails the start before the microphone is opened`, async () => {
    const rig = new SessionRig({ ...QWEN, outputDeviceId: 'cable' });
    // Set before `begin`, because the graph is created during the start.
    rig.prepareGraph = breakGraph;
    await assert.rejects(rig.until(rig.begin()), message);
    assert.equal(rig.microphones.length, 0);
    assert.equal(rig.recorded('audio.context_resume_failed').length, 1, 'else it looks like a dead microphone');
    await rig.stop('startup_failed');
  });

test('a start waits for a headset that is gone while it changes its mode, and not for one that stays away', async () => {
  const rig = new SessionRig({ ...QWEN, outputDeviceId: 'headset' });
  rig.outputMissing = true;
  // The device returns after 1.5 seconds, and the start has to hold out that long. Further down, a
  // start without the device has to fail in under 5 seconds. The patience of a start therefore
  // lies between these two bounds.
  rig.clock.setTimer(() => (rig.outputMissing = false), 1500);
  await rig.start();
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
  rig.outputMissing = true;
  const askedAtMs = rig.clock.now();
  await assert.rejects(rig.until(rig.begin()), /所选同传声音输出设备无法打开/);
  assert.ok(rig.clock.now() - askedAtMs < 5000);
  await rig.stop('startup_failed');
  // The expectation is attached before the stop, so the rejection finds a handler. After 300 ms
  // the start is still waiting for the device, and the stop must end it as cancelled, not with the
  // message about the device.
  const cancelled = assert.rejects(rig.begin(), /session-start-cancelled/);
  await rig.wait(300);
  await rig.stop('startup_failed');
  await cancelled;
});

for (const [road, loss] of [
  [QWEN, 'loseDevice'],
  [QWEN, 'loseDeviceSilently'],
  [VOLCENGINE, 'loseDevice'],
] as const)
  test(`${road.provider}, ${loss}: a session goes on unheard, and returns to its output by itself`, async () => {
    const rig = await new SessionRig({ ...road, outputDeviceId: 'cable' }).start();
    // Looks for the newest running graph at the time of the call, since a loss replaces graphs.
    // The sink 'none' stands for playing on without a device.
    const sink = () => rig.graphs.findLast(({ state }) => state === 'running')?.sinkId;
    rig.outputMissing = true;
    rig.graphs[0]![loss]();
    await rig.say(4);
    assert.equal(rig.session.standingFault, 'outputLost');
    assert.equal(sink(), 'none');
    // In another port.
    rig.facts.outputDeviceId = 'port-2';
    // The id has changed by now, so the search that follows has to find the device under its new
    // port. Holding on to 'cable' would leave the session unheard.
    rig.outputMissing = false;
    await rig.wait(1500);
    assert.equal(rig.session.standingFault, null);
    assert.equal(sink(), 'port-2');
    await rig.stop();
    // The four sentences that were said while nobody could hear them still have their rows.
    assert.equal(rig.rows.size, 4);
  });

for (const road of [QWEN, VOLCENGINE])
  test(`${road.provider}: a loose plug, gone for two seconds at a time, costs no word`, async () => {
    const rig = await new SessionRig({ ...road, outputDeviceId: 'cable' }).start();
    // The list of devices can tell of a loss while the graph still runs.
    const losses = [
      () => rig.graphs.at(-1)!.loseDevice(),
      () => rig.graphs.at(-1)!.loseDeviceSilently(),
      () => rig.session.noteOutputDeviceLost(),
    ];
    for (const lose of losses) {
      await rig.speak();
      const graph = rig.graphs.at(-1)!;
      // Waits until something is playing, so the loss cuts into a sentence. `every` is true of an
      // empty list as well, so the loop also waits for the first source to appear.
      while (graph.sources.every(({ ended }) => ended)) await rig.wait(100);
      rig.outputMissing = true;
      lose();
      await rig.wait(1900);
      rig.outputMissing = false;
      await rig.wait(3000);
    }
    await rig.stop();
    // A sentence that was cut may be said again from its start and be heard more than once. The
    // set drops such repeats but keeps the order of first hearing.
    assert.deepEqual([...new Set(rig.heardWhole)], [1, 2, 3]);
    // A gap this short must be waited out. Had a graph moved to no device, words would have been
    // played unheard.
    assert.ok(rig.graphs.every(({ sinkId }) => sinkId !== 'none'));
  });

test('a device that comes back and takes no sound holds up no sentence', async () => {
  const rig = await new SessionRig({ ...VOLCENGINE, outputDeviceId: 'cable' }).start();
  rig.prepareGraph = (graph) => {
    const choose = graph.setSinkId;
    // Wraps the fake's own method, which `call` gives its graph as `this`. The choice of the
    // device succeeds, and 150 ms later the graph is lost, so each return to 'cable' looks good at
    // first and then fails.
    graph.setSinkId = async (sink) => {
      await choose.call(graph, sink);
      // It takes what it queues, and then no more.
      if (sink === 'cable') rig.clock.setTimer(() => graph.loseDeviceSilently(), 150);
    };
  };
  // The first graph was created before `prepareGraph` was set and does not fail by itself, so it
  // is lost by hand.
  rig.graphs[0]!.loseDeviceSilently();
  await rig.wait(12_000);
  await rig.say(2);
  assert.deepEqual(rig.spoken, [1, 2]);
  await rig.stop();
});

test('after a standstill of the page the voice plays on at the same device, on a graph that is heard', async () => {
  const rig = await new SessionRig({ ...QWEN, outputDeviceId: 'cable' }).start();
  await rig.speak();
  // The standstill has to fall into a sentence that is already playing.
  while (rig.graphs[0]!.sources.length === 0) await rig.wait(100);
  rig.outputMissing = true;
  rig.clock.freeze(5000);
  await rig.wait(1500);
  // The device was missing for a moment after the standstill, but too briefly to be reported as a
  // fault.
  assert.equal(rig.session.standingFault, null);
  rig.outputMissing = false;
  await rig.say();
  // A single graph may be left open, and it must be the one at the device. A forgotten second
  // graph would show in this list.
  const open = rig.graphs.filter(({ state }) => state !== 'closed');
  assert.deepEqual(
    open.map(({ sinkId }) => sinkId),
    ['cable'],
  );
  assert.notEqual(open[0], rig.graphs[0]);
  assert.partialDeepStrictEqual(rig.recorded('audio.context_resume_failed'), [{ code: 'RESOURCE_BUSY' }]);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

test('a standstill while a lost device is being opened again leaves the voice on a graph that is heard', async () => {
  const rig = await new SessionRig({ ...QWEN, outputDeviceId: 'cable' }).start();
  rig.graphs[0]!.loseDevice();
  // Set after the loss, so it touches later graphs and not the one that the loss has just created.
  // The choice of a device now takes 300 ms, which leaves time for a standstill in the middle of
  // it.
  rig.prepareGraph = (graph) => {
    graph.setSinkId = () => new Promise((answer) => void rig.clock.setTimer(answer, 300));
  };
  // The loss creates its replacement at once, so a second graph exists by now. The next graph to
  // appear is the attempt to open the device again.
  const [, unheard] = rig.graphs;
  while (rig.graphs.at(-1) === unheard) await rig.wait(100);
  const frozen = rig.graphs.at(-1)!;
  rig.clock.freeze(4000);
  await rig.wait(5000);
  assert.equal(rig.session.standingFault, null);
  // The attempt that was caught by the standstill has to be closed and not left behind; a newer
  // graph carries the voice.
  assert.equal(frozen.state, 'closed');
  assert.equal(rig.graphs.at(-1)!.state, 'running');
  await rig.stop();
});

test('a graph that cannot run without its device is told of, and a stop still ends', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  // Graphs created from here on refuse any sink, also the one without a device, so there is
  // nothing left to which the voice could move.
  rig.prepareGraph = (graph) => (graph.setSinkId = refuse);
  rig.graphs[0]!.loseDevice();
  await rig.wait(4000);
  assert.match(userMessage(rig.messages.at(-1)), /请检查输出设备/);
  await rig.stop();
  // The sentence keeps its row although its voice had nowhere to play.
  assert.equal(rig.rows.size, 1);
});

for (const road of [QWEN, VOLCENGINE])
  test(`${road.provider}: a device that goes in mid-voice, and answers too late, costs no sentence that waits`, async () => {
    const rig = await new SessionRig({ ...road, outputDeviceId: 'cable' }).start();
    await rig.speak();
    while (rig.graphs[0]!.sources.length === 0) await rig.wait(100);
    // Filled when a late answer arrives. One entry is expected: a single graph met the slow
    // device, and it was still running 6 seconds later.
    const statesAtAnswer: AudioContextState[] = [];
    rig.prepareGraph = (graph) => {
      graph.setSinkId = async () => {
        await new Promise<void>((answer) => rig.clock.setTimer(answer, 6000));
        statesAtAnswer.push(graph.state);
      };
    };
    rig.graphs[0]!.loseDevice();
    await rig.say();
    // Graphs created after this answer normally, so the session can recover once it has given up
    // on the slow one.
    rig.prepareGraph = () => {};
    await rig.wait(20_000);
    // A graph that is closed before that crashes the page.
    assert.deepEqual(statesAtAnswer, ['running']);
    assert.equal(rig.session.standingFault, null);
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2]);
  });

test('a separate voice that is away at the start is asked for ever more slowly, and then speaks', async () => {
  const rig = new SessionRig(VOLCENGINE);
  rig.provider.down.voice = true;
  await rig.start();
  assert.equal(rig.shown.microphone, '译音尚未就绪，请稍候');
  await rig.wait(70_000);
  const delays = rig.column('volcengine.tts.background_recovery_scheduled', 'delayMs');
  // The first four waits add up to 44 seconds, and the failure at their end schedules the fifth.
  // That one would end at about 74 seconds, after the 70 waited here, so five delays are recorded.
  // The next 30 seconds cover its end, by which time the voice is up.
  assert.deepEqual(delays, [1000, 3000, 10_000, 30_000, 30_000]);
  rig.provider.down.voice = false;
  await rig.wait(30_000);
  assert.equal(rig.shown.microphone, '可以开始讲话');
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
});

test('an unpaid separate voice that connects and says nothing is told as such, and not asked every two seconds', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // The service accepts connections but refuses each synthesis, and the word "quota" in its answer
  // has the fault reported as an unpaid voice.
  rig.provider.voiceRefusal = 'Seed TTS provider rejected the synthesis session (quota)';
  await rig.say(30);
  assert.equal(rig.session.standingFault, 'voiceUnpaid');
  // Thirty sentences may cost ten connections at most, so a refusal must not lead to a new
  // connection for each of them.
  assert.ok(rig.provider.voiceSockets.length <= 10, `${rig.provider.voiceSockets.length} connections`);
  await rig.wait(40_000);
  assert.equal(rig.session.standingFault, 'voiceUnpaid', 'that it connects in a pause proves nothing');
  rig.provider.voiceRefusal = '';
  // The session may take a few sentences to try the voice again. So just the last of the twenty,
  // number 50, has to be spoken, and not the whole series.
  await rig.say(20);
  assert.equal(rig.session.standingFault, null);
  await rig.stop();
  assert.equal(rig.spoken.at(-1), 50);
});

test('a separate voice that ends each connection at once is not asked every second', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const { voiceSockets } = rig.provider;
  // Closes the newest connection within half a second of its opening. Asked again every second,
  // the voice would need about 120 connections in the two minutes that follow; fewer than 50 are
  // allowed.
  const trouble = rig.clock.setRepeatingTimer(() => voiceSockets.at(-1)!.isOpen && voiceSockets.at(-1)!.hangUp(), 500);
  await rig.wait(120_000);
  assert.ok(voiceSockets.length < 50, `${voiceSockets.length} connections`);
  rig.clock.clearTimer(trouble);
  // Time for a retry that was put off during the trouble to come round.
  await rig.wait(30_000);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1]);
});

test('of a service that ends its silent voice each minute, the seller reads nothing in a break, and misses no sentence', async () => {
  const rig = await platformTextRig().start();
  await rig.say();
  // Clears the messages of the start and the first sentence, so that what is left at the end came
  // from the breaks or the sentence after them.
  rig.messages.length = 0;
  for (let minutes = 0; minutes < 10; minutes++) {
    await rig.wait(60_000);
    const voice = rig.provider.voiceSockets.at(-1)!;
    // The error frame comes before the close, so neither of the two may raise a notice or change
    // the status that the seller sees.
    voice.receive({ type: 'error', error: { message: 'request timeout' } });
    voice.hangUp(1007);
    assert.equal(rig.shown.runtime, '真实同传中');
  }
  await rig.say();
  assert.deepEqual(rig.messages, []);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2]);
});

test('a separate voice that refuses two sentences is soon asked for the third', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.voiceRefusal = 'This text cannot be spoken';
  await rig.say();
  // Both conditions are needed: without the first, the loop would end at once, before any fault
  // had been raised. Sentence 2 is then said to a voice that counts as restored, and is refused
  // again.
  while (rig.recorded(GAVE_WAY).length === 0 || rig.session.standingFault) await rig.wait(100);
  await rig.say();
  rig.provider.voiceRefusal = '';
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [3]);
});

// One refused text alone, two neighbours, and two with accepted texts between them. A search that
// stops at the first refusal, or gives up a whole stretch, would fail one of these.
for (const refused of [[12], [5, 6], [5, 14]])
  test(`of a backlog, only the texts that the separate voice refuses stay subtitles: ${refused.join(' and ')}`, async () => {
    const rig = await new SessionRig(VOLCENGINE).start();
    const backlog = Array.from({ length: 24 }, (_, index) => index + 1);
    for (const sentence of refused) rig.provider.unspeakable.add(sentence);
    rig.provider.socket.receive(...finalsOf(...backlog));
    await rig.wait(40_000);
    await rig.stop();
    const spoken = backlog.filter((sentence) => !refused.includes(sentence));
    assert.deepEqual(rig.heardWhole, spoken);
    // A text may be on several overlays. The set keeps the order of first showing, and the refused
    // texts have to stand in their places among the spoken ones.
    const shown = new Set(rig.overlays.filter(({ active }) => active).map(({ translation }) => translation));
    assert.deepEqual([...shown], backlog.map(translationOf));
  });

test('a text at which the separate voice was away twice is still spoken', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const { provider } = rig;
  provider.voiceRefusal = 'Seed TTS WebSocket closed unexpectedly';
  // The code marks the failure as an absence of the voice. Without it, the failure could be held
  // against the text, which would then stay a subtitle.
  provider.voiceRefusalCode = VOICE_AWAY_CODE;
  provider.socket.receive(...finalsOf(1, 2, 3));
  // Goes in steps of 10 ms, so that the refusal is lifted just after the third connection is
  // opened. The first two have then failed at the text.
  while (provider.voiceSockets.length < 3) await rig.clock.advance(10);
  provider.voiceRefusal = '';
  await rig.wait(5000);
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3]);
});

test('a separate voice that is back from an outage, and fails once more, is not kept away for it', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.down.voice = true;
  rig.provider.voiceSockets[0]!.hangUp();
  await rig.wait(60_000);
  rig.provider.down.voice = false;
  await rig.wait(30_000);
  // After an outage of a minute the waits between attempts had grown to 30 seconds. The voice has
  // to be back within about 2 seconds of this error, so the earlier failures must no longer count.
  rig.provider.voiceSockets.at(-1)!.receive({ type: 'error' });
  await rig.wait(2000);
  await rig.say(3);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3]);
});

test('a separate voice that is lost in one sentence after another still says each of them whole', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  for (let lost = 0; lost < 6; lost++) {
    await rig.speak();
    await rig.wait(500);
    rig.provider.voiceSockets.at(-1)!.hangUp();
    // Leaves time to connect again and say the interrupted sentence from its start before the next
    // one is lost.
    await rig.wait(10_000);
  }
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3, 4, 5, 6]);
});

test('sentences that wait for a voice that never returns are shown in their order, each long enough', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.down.voice = true;
  rig.provider.voiceSockets[0]!.hangUp();
  rig.provider.socket.receive(...finalsOf(1, 2, 3));
  const shown = () => rig.overlays.filter(({ active }) => active).map(({ translation }) => translation);
  while (shown().length === 0) await rig.wait(100);
  await rig.wait(1000);
  // One second later the first sentence still stands alone, so the other two wait until it has
  // been read. The stop then has to show them and must not drop them.
  assert.deepEqual(shown(), [translationOf(1)]);
  await rig.stop();
  assert.deepEqual(shown(), [1, 2, 3].map(translationOf));
});

test('when a lost voice is back, its subtitles wait behind those that were not read yet', async () => {
  const unheard = Array.from({ length: 12 }, (_, index) => index + 1);
  const rig = await afterLostVoice(...unheard);
  // Slows the voice, so that its sentences take time while twelve unread subtitles are still in
  // the queue.
  rig.provider.separateVoiceMs = 3000;
  rig.provider.socket.receive(...finalsOf(13, 14, 15));
  await rig.wait(16_000);
  const shown = rig.overlays.map(({ translation }) => translation);
  // The exact list has 16 entries: twelve unheard sentences, three from the returned voice and one
  // empty overlay at the end. An earlier clearing or a repeated subtitle would show as an extra
  // entry.
  assert.deepEqual(shown, [...[...unheard, 13, 14, 15].map(translationOf), '']);
  await rig.stop();
});

// The table holds functions, so each test creates its own rig.
for (const [road, createRig] of [
  ['Volcengine', () => new SessionRig(VOLCENGINE)],
  ['Qwen, whose sources come late', platformTextRig],
] as const)
  test(`${road}: the subtitles of a fluent seller keep up while the voice is away, and are soon level with it again`, async () => {
    const rig = await createRig().start();
    const { provider, overlays } = rig;
    provider.separateVoiceMs = 1000;
    provider.sourceLagMs = 700;
    const speakFluently = async (sentences: number) => {
      for (let said = 0; said < sentences; said++) {
        await rig.speak();
        await rig.wait(500);
      }
    };
    provider.down.voice = true;
    provider.voiceSockets[0]!.hangUp();
    await speakFluently(100);
    // With sentence 100 as the latest, an overlay at 91 passes and one at 90 fails.
    assert.ok(provider.latestSentence - numberIn(overlays.at(-1)!.translation!) < 10);
    provider.down.voice = false;
    // The seller speaks on while the voice returns, so the session has to catch up without a pause
    // to help it.
    while (rig.session.standingFault) await speakFluently(1);
    await speakFluently(40);
    assert.equal(overlays.at(-1)?.translation, translationOf(rig.spoken.at(-1)!));
    await rig.stop();
  });

test('a stop soon after a lost voice is back leaves the viewers the time to read what it says last', async () => {
  const rig = await afterLostVoice(1, 2, 3, 4, 5, 6, 7, 8, 9, 10);
  rig.provider.socket.receive(...finalsOf(11, 12));
  let hasEnded = false;
  // The stop is not awaited here, because the loop below has to watch the overlay while it runs.
  // Each look that finds sentence 12 counts as 100 ms, so 600 means at least six of them.
  const stopped = rig.session.stop().then(() => (hasEnded = true));
  let readMs = 0;
  for (; !hasEnded; await rig.wait(100)) if (rig.overlays.at(-1)?.translation === translationOf(12)) readMs += 100;
  await stopped;
  assert.ok(readMs >= 600, `It was shown for ${readMs} ms`);
});

test('a stop lasts until the subtitles of a voice that went away meanwhile were shown', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.socket.receive(...finalsOf(1, 2, 3));
  const stopped = rig.session.stop();
  // The stop has begun but is still waiting for the three sentences when the voice goes.
  await rig.wait(200);
  rig.provider.down.voice = true;
  rig.provider.voiceSockets[0]!.hangUp();
  await rig.until(stopped);
  await rig.assertReleased();
  const shown = rig.overlays.filter(({ active }) => active).map(({ translation }) => translation);
  assert.deepEqual([...new Set(shown)], [1, 2, 3].map(translationOf));
});

test('a stop with all translated shows what a voice that is lost with the whole line has not said', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  const { down, socket, voiceSockets } = rig.provider;
  await rig.speak();
  // The sentence must have been handed to the voice before the line is lost. Otherwise there would
  // still be something to translate, and the drain could not finish as empty.
  while (rig.recorded('translation.direct_to_tts').length === 0) await rig.wait(100);
  await rig.wait(100);
  down.voice = down.translation = true;
  // An open microphone always leaves a tail to be translated.
  rig.microphoneMissing = true;
  rig.microphones[0]!.emit('ended');
  socket.hangUp();
  voiceSockets[0]!.hangUp();
  await rig.stop();
  assert.deepEqual(rig.column('provider.stop_drain_finished', 'reason'), ['empty']);
  // The id prefix shows that the sentence came to the overlay in place of its voice, not together
  // with it.
  assert.ok(rig.overlays.some(({ itemId }) => itemId?.startsWith('tts-fallback')));
});

test('an attempt to bring the voice back leaves the subtitle on the overlay', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.down.voice = true;
  rig.provider.voiceSockets[0]!.hangUp();
  rig.provider.socket.receive(...finalsOf(1));
  while (rig.recorded(GAVE_WAY).length === 0) await rig.wait(100);
  const attempts = () => rig.recorded('volcengine.tts.background_recovery_completed').length;
  // Takes the present count as its mark and waits for one further attempt to finish, so the
  // overlay is checked right after an attempt and not before it.
  for (const before = attempts(); attempts() === before;) await rig.wait(100);
  assert.partialDeepStrictEqual(rig.overlays.at(-1), { active: true, translation: translationOf(1) });
  await rig.stop();
});

// Doubled marks stay with the sentence before them, and a closing quotation mark does not become a
// cue of its own. Dots alone give no cue and no subtitle either.
for (const [text, cues] of [
  ['Item 1 is on sale?! Buy it!!', ['Item 1 is on sale?!', 'Buy it!!']],
  ['They say "buy item 1!"', ['They say "buy item 1!"']],
  ['...', []],
] as const)
  test(`the separate voice is never asked to speak punctuation alone: ${text}`, async () => {
    const rig = await new SessionRig(VOLCENGINE).start();
    rig.provider.socket.receive({ type: 'translation.done', text });
    await rig.stop();
    const shown = rig.overlays.filter(({ active }) => active).map(({ translation }) => translation);
    assert.deepEqual(shown, cues);
  });

test('the separate voice says a sentence of half a minute in parts that the subtitle has room for', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // The text has commas but no full stop, so it cannot be divided at the ends of sentences. The
  // parts joined together must give the text again, with nothing lost or doubled at a cut.
  const text = '生地がとても柔らかくて、肌がチクチクしなくて、'.repeat(12);
  rig.provider.socket.receive({ type: 'translation.done', text });
  await rig.wait(10_000);
  await rig.stop();
  const shown = rig.overlays.filter(({ active }) => active).map(({ translation = '' }) => translation);
  assert.equal(shown.join(''), text);
  assert.ok(shown.every((cue) => visualWidth(cue) <= subtitleVisualBudget()));
});

test('a translation that repeats itself without end takes one cue, not minutes of the voice', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  // One character 3000 times gives no place to divide. The whole run has to pass as one cue, and
  // the ordinary sentence must follow within the 3 seconds waited.
  const texts = ['は'.repeat(3000), 'Item 2 is on sale.'];
  for (const text of texts) rig.provider.socket.receive({ type: 'translation.done', text });
  await rig.wait(3000);
  const shown = rig.overlays.flatMap(({ active, translation }) => (active && translation) || []);
  assert.deepEqual(shown, texts);
  await rig.stop();
});

/**
 * A provisional piece in the provider's own form. The fixed item id makes repeated Qwen pieces
 * belong to one sentence; the Volcengine form has no id.
 */
const beginningFrom = (provider: string, text: string) =>
  provider === 'qwen'
    ? { type: 'response.text.delta', item_id: 'next', delta: text }
    : { type: 'translation.text', text };

for (const [road, subtitleDisplayMode, source] of [
  [ROADS['Volcengine with subtitles'], 'target-only', ''],
  [ROADS['Volcengine with subtitles'], 'target-and-source', '第1件商品今天特价。'],
  [QWEN, 'target-only', ''],
  [QWEN, 'target-and-source', '第1件商品今天特价。'],
] as const)
  test(`with ${road.provider} and "${subtitleDisplayMode}" the overlay gets the source "${source}"`, async () => {
    const rig = await new SessionRig({ ...road, subtitleDisplayMode }).start();
    await rig.say();
    assert.partialDeepStrictEqual(rig.overlays.at(-1), { translation: translationOf(1), source, sessionActive: true });
    rig.provider.socket.receive(beginningFrom(road.provider, 'Item 2'));
    // The beginning goes on a second line below the finished sentence. It has no source yet, so
    // the source text must stay as it was and gain no empty line.
    assert.partialDeepStrictEqual(rig.overlays.at(-1), { translation: `${translationOf(1)}\nItem 2`, source });
    await rig.stop();
  });

for (const [what, end] of [
  ['whose connection is lost', (socket) => socket.hangUp()],
  [
    'that Qwen cancels',
    (socket) => socket.receive({ type: 'response.done', response: { status: 'cancelled', output: [] } }),
  ],
] as const satisfies [string, (socket: FarSocket) => void][])
  test(`half a sentence ${what} does not stay on the overlay`, async () => {
    const rig = await new SessionRig(QWEN).start();
    await rig.say();
    const { socket } = rig.provider;
    socket.receive(beginningFrom('qwen', 'It costs only 1'));
    assert.match(rig.overlays.at(-1)!.translation!, /only 1$/);
    end(socket);
    // No time passes between the end and this check, so the half sentence has to go in the same
    // call that reports the loss. The finished sentence above it stays.
    assert.partialDeepStrictEqual(rig.overlays.at(-1), { active: true, translation: translationOf(1) });
    await rig.stop();
  });

test('a finished sentence that Qwen contradicts leaves the overlay at once, also while it is being read', async () => {
  const rig = await new SessionRig(ROADS['Qwen with subtitles']).start();
  const { socket } = rig.provider;
  for (const sentence of [1, 2]) {
    await rig.wait(3000);
    socket.receive(...qwenFrames({ sentence, start: sentence, end: sentence + 1 }, false));
  }
  await rig.wait(300);
  assert.match(rig.overlays.at(-1)!.translation!, new RegExp(`${translationOf(2)}$`));
  const item = { id: 'translation-2', type: 'message', role: 'assistant' };
  // Places the translation of sentence 2 after a source that is not its own. The check follows
  // without a wait, so the subtitle may not stay for its reading time.
  socket.receive({ type: 'conversation.item.created', previous_item_id: 'source-9', item });
  assert.equal(rig.overlays.at(-1)?.translation, translationOf(1));
  await rig.stop();
});

for (const road of [ROADS['Qwen with subtitles'], ROADS['Volcengine with subtitles'], QWEN])
  test(`${road.provider}, ${road.outputMode}: sentences that come all at once can each be read, and none returns`, async () => {
    const rig = await new SessionRig(road).start();
    for (const sentence of [1, 2, 3, 4]) {
      const utterance = { sentence, start: sentence, end: sentence + 1 };
      rig.provider.socket.receive(
        ...(road.provider === 'qwen' ? qwenFrames(utterance, road === QWEN) : volcengineFrames(utterance)),
      );
    }
    const seen: string[] = [];
    // Looks at the overlay every 100 ms for 5 seconds. The later checks count these looks.
    for (let tick = 0; tick < 50; tick++) {
      // The seller speaks on meanwhile.
      if (tick % 3 === 0) rig.provider.socket.receive(beginningFrom(road.provider, ' and'));
      await rig.wait(100);
      seen.push(rig.overlays.at(-1)!.translation!);
    }
    const ticksOf = (sentence: number) =>
      seen.flatMap((text, tick) => (text.includes(translationOf(sentence)) ? tick : []));
    for (const sentence of [1, 2, 3, 4]) {
      const ticks = ticksOf(sentence);
      assert.ok(ticks.length >= 11, `sentence ${sentence} is shown for ${ticks.length} ticks`);
      // The looks that show a sentence must be consecutive: 3, 4, 5 gives 2 on both sides, while
      // 3, 4, 6 gives 3 against 2, which means that the sentence left and came back.
      assert.equal(ticks.at(-1)! - ticks[0]!, ticks.length - 1, `sentence ${sentence} returns`);
    }
    await rig.stop();
  });

// `levelFrom` is the first sentence that must be on time. With no backlog that is 5, the first one
// said. After four missed sentences, 5 to 14 may be late, and from 15 on none may.
for (const [when, missed, levelFrom] of [
  ['in an ordinary sale', [], 5],
  ['soon after an outage', [1, 2, 3, 4], 15],
] as const)
  test(`without a voice, the subtitles keep up ${when} with a seller who talks faster than they are read`, async () => {
    const rig = await new SessionRig(ROADS['Volcengine with subtitles']).start();
    const finalOf = (sentence: number) => `${translationOf(sentence)} It is soft, and it is warm.`;
    const say = (sentence: number) => ({ type: 'translation.done', text: finalOf(sentence) });
    rig.provider.socket.receive(...missed.map(say));
    for (let sentence = 5; sentence <= 25; sentence++) {
      rig.provider.socket.receive({ type: 'translation.text', text: translationOf(sentence) });
      await rig.wait(1000);
      rig.provider.socket.receive(say(sentence));
      await rig.wait(500);
      // Looks for the whole final text half a second after it arrived, so the provisional
      // beginning alone does not count as shown.
      const isShown = rig.overlays.at(-1)!.translation!.includes(finalOf(sentence));
      assert.ok(isShown || sentence < levelFrom, `sentence ${sentence} is late`);
    }
    await rig.stop();
  });

test('after an outage, subtitles of short sentences do not fall ever further behind the voice', async () => {
  const rig = await new SessionRig(QWEN).start();
  const say = (sentence: number) =>
    rig.provider.socket.receive(...qwenFrames({ sentence, start: sentence, end: sentence + 1 }, true));
  for (let missed = 1; missed <= 10; missed++) say(missed);
  for (let sentence = 11; sentence <= 60; sentence++) {
    say(sentence);
    await rig.wait(1000);
  }
  // Ten sentences were waiting at the start. That 50 has been shown by the time 60 is said means
  // that the gap has not grown beyond those ten.
  assert.ok(rig.overlays.some(({ translation }) => translation?.includes(translationOf(50))));
  await rig.stop();
});

test('without a voice, a stop leaves the viewers the time to read how the last sentence ends', async () => {
  const rig = await new SessionRig(ROADS['Volcengine with subtitles']).start();
  const last = 'The regular price is 129 yuan, but today it is only 79 yuan.';
  // The first 40 characters end with "but today", so the price that counts arrives with the final
  // text.
  rig.provider.socket.receive({ type: 'translation.text', text: last.slice(0, 40) });
  await rig.wait(2000);
  rig.provider.socket.receive({ type: 'translation.done', text: last });
  const stopped = rig.session.stop();
  // The beginning had its 2 seconds, but the ending arrived just before the stop. It must still be
  // on the overlay 2.5 seconds later, so the time for the beginning is not set against it.
  await rig.wait(2500);
  assert.equal(rig.overlays.at(-1)?.translation, last);
  await rig.until(stopped);
  assert.equal(rig.overlays.at(-1)?.active, false);
});

test('without a voice, a sentence can be read to its end, also when the next ones come with its last words', async () => {
  const rig = await new SessionRig(ROADS['Volcengine with subtitles']).start();
  const { socket } = rig.provider;
  const sentence = 'The regular price is 129 yuan, but today it is only 79 yuan.';
  socket.receive({ type: 'translation.text', text: sentence.slice(0, 40) });
  await rig.wait(2000);
  // The rest of the first sentence, a short second one and the beginning of a third arrive
  // together. The first must hold its place for a second before the others push it away.
  socket.receive(
    ...[sentence, 'Listen.'].map((text) => ({ type: 'translation.done', text })),
    beginningFrom('volcengine', 'And'),
  );
  await rig.wait(1000);
  assert.match(rig.overlays.at(-1)!.translation!, /only 79 yuan\.$/m);
  await rig.wait(1500);
  // The overlay has two lines. With the m flag, ^ and $ match at the ends of a line, so "And" must
  // fill one by itself.
  assert.match(rig.overlays.at(-1)!.translation!, /^And$/m);
  await rig.stop();
});

test('without a voice, a sentence is shown also when it repeats the end of an earlier one', async () => {
  const rig = await new SessionRig(ROADS['Volcengine with subtitles']).start();
  rig.provider.socket.receive(
    ...['Not 199 yuan.', 'Listen.', '99 yuan.'].map((text) => ({ type: 'translation.done', text })),
  );
  await rig.wait(5000);
  // "Not 199 yuan." also ends in "99 yuan.", so a plain search for the text would succeed without
  // the third sentence. The anchors ask for it on a line of its own.
  assert.match(rig.overlays.at(-1)!.translation!, /^99 yuan\.$/m);
  await rig.stop();
});

test('without a voice, the newest words are shown at once, however late the sources come', async () => {
  const rig = await new SessionRig(ROADS['Qwen with subtitles']).start();
  const { clock, provider } = rig;
  for (let sentence = 1; sentence <= 8; sentence++) {
    const frames = qwenFrames({ sentence, start: sentence, end: sentence + 1 }, false);
    // Takes the frame with the finished source out of the list and delivers it 4.3 seconds later
    // by a timer. The translation frames go on every 300 ms meanwhile, so sources arrive while
    // later sentences are being shown.
    const [source] = frames.splice(
      frames.findIndex(({ type }) => String(type).endsWith('.completed')),
      1,
    );
    clock.setTimer(() => provider.socket.receive(source!), 4300);
    for (const frame of frames) {
      provider.socket.receive(frame);
      await rig.wait(300);
      // Checked after 300 ms, long before the source of this sentence can arrive, so new words may
      // not wait for it.
      if (frame.type === 'response.text.delta')
        assert.match(rig.overlays.at(-1)!.translation!, new RegExp(`${frame.delta as string}$`));
    }
  }
  await rig.stop();
});

const LONG = 'Item 1 is a soft towel, item 2 is a warm pillow, item 3 is a thick blanket, item 4 is a good bed.';
test('the overlay is emptied at the start and after the last cue of a spoken sentence, and not between two', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.socket.receive({ type: 'translation.done', text: LONG });
  await rig.wait(8000);
  const emptied = rig.overlays.map(({ active }) => !active);
  // Empty at the start, then four cues, one for each item, then empty again. A `true` among the
  // four would be a flicker between two cues.
  assert.deepEqual(emptied, [true, false, false, false, false, true]);
  await rig.stop();
});

test('wherever the separate voice loses its connection, it says every part of a long sentence in its place', async () => {
  // Sixteen runs, from a loss at 0 ms to one at 3750 ms, each with a new rig. So the loss meets
  // the voice at different points: before it speaks, within a part and between two parts.
  for (let lostAfterMs = 0; lostAfterMs < 4000; lostAfterMs += 250) {
    const rig = await new SessionRig(VOLCENGINE).start();
    rig.provider.separateVoiceMs = 1000;
    rig.provider.socket.receive(...[LONG, translationOf(5)].map((text) => ({ type: 'translation.done', text })));
    await rig.wait(lostAfterMs);
    rig.provider.voiceSockets[0]!.hangUp();
    await rig.wait(8000);
    await rig.stop();
    // The long sentence holds items 1 to 4 and the next sentence item 5. A part said twice,
    // skipped or put behind item 5 would change the list.
    assert.deepEqual(rig.heardWhole, [1, 2, 3, 4, 5], `lost after ${lostAfterMs} ms`);
  }
});

test('a separate voice that is lost with all that it can hold says all of it when it is back', async () => {
  const rig = await platformTextRig().start();
  const sentences = Array.from({ length: 18 }, (_, index) => index + 1);
  for (const sentence of sentences) {
    const text = `${translationOf(sentence)} It is soft and warm, and it will keep its shape for many years of daily use.`;
    rig.provider.socket.receive({ type: 'response.text.done', item_id: `translation-${sentence}`, text });
  }
  await rig.wait(1000);
  // Just one second has passed for eighteen long sentences, so most of them are still unsaid when
  // the connection goes. They have to be said again in order.
  rig.provider.voiceSockets[0]!.hangUp();
  await rig.wait(30_000);
  await rig.stop();
  // A cue without a number counts as 0.
  assert.deepEqual(rig.heardWhole.filter(Boolean), sentences);
});
