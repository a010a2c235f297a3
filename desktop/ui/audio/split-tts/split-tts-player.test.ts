/*
 * Runs the separate-voice player against a manual clock, a fake audio graph and a fake socket, so
 * each start and end can be checked to the millisecond. A rig queues cues, feeds in audio chunks
 * by their length in milliseconds, and records what the callbacks were told. Entries of
 * `rig.played` give the request's number, then the start and end of a chunk. The expected times
 * follow from two leads in the playback code: 25 ms before a cue's first chunk and 5 ms after an
 * underflow. The cases go from plain playback through lost sockets and refused audio to stops and
 * the server's opening.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { defaultCatchUp } from '../testing/catch-up-settings.ts';
import { FakeAudioGraph, FakeStage } from '../testing/fake-audio-graph.ts';
import { connectedRig, cuesOf, SplitTtsRig } from '../testing/split-tts-rig.ts';
import { handshake, serviceError } from '../testing/tts-frames.ts';

test('plays chunks end to end and cues one after another, each subtitle for as long as its voice', async () => {
  const rig = await connectedRig();
  rig.player.enqueueBatch(cuesOf('one', 'two'));
  rig.clock.tick(200);
  rig.begin(100, 300);
  rig.end();
  rig.answer(500);
  // The first cue is scheduled up to 625 and the clock stands at 200, which leaves 425 ms. The
  // second cue's 500 ms wait in its plan, hence 925 and one pending chunk.
  assert.partialDeepStrictEqual(rig.snapshot, {
    currentText: 'one',
    activePlayback: true,
    queuedAudioMs: 925,
    oldestPendingAgeMs: 200,
    scheduledSourceCount: 2,
    pendingChunkCount: 1,
  });
  assert.equal(await rig.player.waitForIdle(0), false);
  const idle = rig.player.waitForPlaybackIdle();
  await rig.clock.advance(1000);
  assert.equal(await idle, true);
  // The first chunk starts 25 ms after the clock's 200, and the next one starts exactly at its
  // end. The second cue gets a new lead: 625 + 25 = 650.
  assert.deepEqual(rig.played, [
    [1, 225, 325],
    [1, 325, 625],
    [2, 650, 1150],
  ]);
  assert.deepEqual(rig.subtitles, [
    [200, 'one'],
    [625, ''],
    [625, 'two'],
    [1150, ''],
  ]);
  assert.deepEqual(rig.told('onFirstAudio'), [200]);
  assert.equal(rig.told('onFirstWebAudioScheduled').length, 1);
  // Two chunks are scheduled and end one by one. The count reaches 0 before the second cue starts,
  // because the end is reported before the next plan is begun.
  assert.deepEqual(rig.told('onPlaybackSourceCount'), [1, 2, 1, 0, 1, 0]);
  assert.equal(Math.round(rig.calls('onTimeStretchLifecycle').at(-1)![1].gapBeforeMs!), 25);
  assert.ok(rig.graph.sources.every((source) => source.connectedTo === null));
});

test('a chunk that comes too late is an underflow, and the subtitle stays through the hole', async () => {
  const rig = await connectedRig();
  const { id } = rig.player.enqueue('one')!;
  rig.begin(100);
  rig.clock.tick(165);
  rig.more(100);
  // The first chunk played from 25 to 125. At 165 the line has been dry for 40 ms, so the late
  // chunk starts at 165 + 5.
  assert.deepEqual(rig.told('onPlaybackUnderflow'), [{ itemId: id, underflowMs: 40 }]);
  assert.deepEqual(rig.played.at(-1), [1, 170, 270]);
  // No end of the response has come, so the cue is not complete and its subtitle is not cleared.
  assert.deepEqual(rig.subtitles, [[0, 'one']]);
});

test('a backlog is played faster cue by cue, and told once for each severe spell', async () => {
  const rig = await connectedRig({ localTimeStretch: defaultCatchUp });
  rig.player.enqueueBatch(cuesOf('one', 'two', 'three', 'four', 'five'));
  rig.answer(1500, 2160, 2300, 1150, 1150);
  rig.clock.tick(8000);
  assert.deepEqual(
    rig.told('onPlaybackBoundaryDecision').map(({ requestedRate }) => requestedRate),
    [1, 1.08, 1.15, 1.15, 1.15],
  );
  // At the chosen rates 2160 / 1.08 and 2300 / 1.15 both give 2000 ms, and 1150 / 1.15 gives 1000.
  // Each of the five cues adds its 25 ms lead.
  assert.deepEqual(rig.subtitles.at(-1), [1500 + 2000 + 2000 + 1000 + 1000 + 5 * 25, '']);
  assert.partialDeepStrictEqual(rig.told('onTimeStretchApplied')[0], {
    inputAudioMs: 2160,
    outputAudioMs: 2000,
    actualRate: 1.08,
  });
  assert.equal(rig.told('onTimeStretchApplied').length, 4);
  // Reached when the third cue arrives: 1525 ms scheduled plus twice 2000 ms waiting. The later
  // cues belong to the same spell and are not told.
  assert.deepEqual(
    rig.told('onSevereBacklogRejected').map(({ queuedAudioMs }) => queuedAudioMs),
    [5525],
  );

  // The first five have played out by 8000, so a new backlog counts as a new spell.
  rig.player.enqueueBatch(cuesOf('six', 'seven'));
  rig.answer(9000);
  assert.equal(rig.told('onSevereBacklogRejected').length, 2);
  assert.equal(rig.snapshot.droppedItems, 0);
});

test('a lost socket cuts the audible cue short, hands back an unheard one, and the rest goes on', async () => {
  const rig = await connectedRig();
  const dropAndReturn = () => {
    rig.socket.hangUp();
    rig.clock.tick(250);
    rig.socket.receive(...handshake);
  };
  rig.player.enqueueBatch([{ text: 'one' }, { text: 'two', sourceText: '二' }, { text: 'three' }], 'key');
  // This audio plays until 1025, so both connection losses, at 0 and 250, happen while it is
  // heard.
  rig.begin(1000);
  dropAndReturn();
  // These 400 ms wait behind the first cue. None of them is heard before the socket is lost again,
  // so the cue is handed back whole.
  rig.begin(400);
  dropAndReturn();
  rig.answer(100);
  rig.clock.tick(1000);
  assert.deepEqual(rig.calls('onSubtitleFallback'), [
    [[{ text: 'two', sourceText: '二', structuralKey: 'key' }], 'connection_closed:1006:connection_closed'],
  ]);
  assert.deepEqual(rig.played, [
    [1, 25, 1025],
    [3, 1050, 1150],
  ]);
  // Each text is requested once; an interrupted cue is not synthesised again.
  assert.deepEqual(rig.requested, ['one', 'two', 'three']);
});

test('a request that is refused at once becomes a subtitle, and the voice comes back', async () => {
  const rig = await connectedRig();
  // The socket is closed here, but the session still takes itself for ready until `hangUp`.
  // Requests made in between fail at once.
  rig.socket.close();
  assert.notEqual(rig.player.enqueueBatch(cuesOf('one', 'two')), null);
  const reason = 'TTS session is not ready: ready';
  assert.deepEqual(
    rig.calls('onSubtitleFallback'),
    ['one', 'two'].map((text) => [[{ text, sourceText: '' }], reason]),
  );
  // Both cues are already gone, so nothing keeps the player busy.
  assert.equal(await rig.player.waitForIdle(0), true);
  rig.socket.hangUp();
  rig.player.enqueue('three');
  rig.clock.tick(250);
  rig.socket.receive(...handshake);
  rig.answer(100);
  assert.deepEqual(rig.shown, ['three']);
});

test('cues wait for the reconnect while a socket that timed out is still closing', async () => {
  const rig = await connectedRig();
  rig.player.enqueue('one');
  // Long enough for the first cue's request to time out. The second is queued before the socket
  // has finished closing, and must wait instead of failing too.
  rig.clock.tick(12_000);
  rig.player.enqueue('two');
  rig.socket.hangUp(4002);
  rig.clock.tick(250);
  rig.socket.receive(...handshake);
  assert.deepEqual(
    rig
      .told('onSubtitleFallback')
      .flat()
      .map(({ text }) => text),
    ['one'],
  );
  assert.deepEqual(rig.requested, ['one', 'two']);
});

test('a cue that the graph refuses does not hold up the next', async () => {
  const rig = await connectedRig();
  rig.player.enqueueBatch(cuesOf('one', 'two'));
  rig.graph.refusesToStart = true;
  rig.begin(100, 100);
  rig.end();
  rig.graph.refusesToStart = false;
  rig.answer(100);
  // Two chunks were refused, but the first refusal ends the cue, so the error is told once.
  assert.deepEqual(rig.told('onError'), ['独立发声的声音输出尚未准备完成']);
  assert.deepEqual(rig.played, [[2, 25, 125]]);
});

for (const [moment, acceptedChunksMs] of [
  ['its first chunk', []],
  ['a later chunk', [100]],
] as const) {
  test(`a cue gets its fallback subtitle, once, when the graph refuses ${moment}`, async () => {
    const rig = await connectedRig();
    rig.player.enqueueBatch([{ text: 'one', sourceText: '一' }], 'key');
    rig.begin(...acceptedChunksMs);
    rig.graph.refusesToStart = true;
    // Two more chunks come, yet the cue must be handed back only once.
    rig.more(100, 100);
    rig.end();
    assert.deepEqual(rig.calls('onSubtitleFallback'), [
      [[{ text: 'one', sourceText: '一', structuralKey: 'key' }], 'audio_output_unavailable'],
    ]);
    assert.equal(await rig.player.waitForIdle(0), true);
  });
}

test('a cue whose audio was waiting gets its fallback subtitle when the graph refuses it', async () => {
  const rig = await connectedRig();
  rig.player.enqueueBatch(cuesOf('one', 'two', 'three'));
  rig.answer(100, 100, 100);
  rig.graph.refusesToStart = true;
  // The first cue ends at 125. The second is then refused, which starts the third, and that is
  // refused within the same tick.
  rig.clock.tick(125);
  assert.deepEqual(
    rig.told('onSubtitleFallback'),
    ['two', 'three'].map((text) => [{ text, sourceText: '' }]),
  );
});

test('a callback that throws is reported, and the voice goes on', async () => {
  const broken = () => assert.fail('broken');
  // `onError` throws as well, so even the report of a failure must not stop playback.
  const rig = await connectedRig({}, { onSubtitle: broken, onAudioChunk: broken, onError: broken });
  rig.player.enqueueBatch(cuesOf('one', 'two'));
  rig.answer(100, 100);
  // Exactly enough for both cues: 25 to 125, then 150 to 250.
  rig.clock.tick(250);
  assert.equal(rig.played.length, 2);
  assert.match(rig.told('onError')[0]!, /onSubtitle/);
});

const moments = [
  'onPlaybackBoundaryDecision',
  'onFirstAudio',
  'onProviderAudioReceived',
  'onSubtitle',
  'onAudioChunk',
  'onAudioScheduled',
  'onTimeStretchLifecycle',
  'onNodeEnded',
  'onSnapshot',
] as const;
for (const moment of moments) {
  test(`a stop from inside ${moment} leaves nothing behind`, async () => {
    let isArmed = false;
    // The flag holds the stop back until the player is connected, and keeps the callback from
    // reading `rig` before it is assigned.
    const rig: SplitTtsRig = await connectedRig({}, { [moment]: () => isArmed && rig.player.stop() });
    isArmed = true;
    rig.player.enqueueBatch(cuesOf('one', 'two'));
    rig.begin(100, 100);
    rig.end();
    // The first chunk ends at 125, so `onNodeEnded` gets its turn too.
    rig.clock.tick(125);
    assert.ok(rig.graph.sources.every((source) => source.ended));
    assert.deepEqual([rig.told('onError'), rig.subtitles.at(-1)![1], rig.clock.pendingTimers], [[], '', 0]);
    assert.deepEqual([rig.socket.closedWith, rig.graph.state], [[1000, 'player_stopped'], 'closed']);
    assert.equal(rig.player.enqueue('late'), null);
  });
}

test('chooses the device of its own graph only, and leaves a shared graph open', async () => {
  const own = await connectedRig({ outputDeviceId: 'cable', volume: 3 });
  // A volume of 3 ends up as a gain of 1.
  assert.deepEqual([own.graph.sinkId, own.graph.gains[0]!.gain.value], ['cable', 1]);

  const audioContext = new FakeAudioGraph(new ManualClock());
  const audioDestination = new FakeStage();
  const { player } = await connectedRig({ audioContext, audioDestination, outputDeviceId: 'cable' });
  assert.equal(audioContext.gains[0]!.connectedTo, audioDestination);
  // The player only disconnects its own gain from a graph it was given; the graph runs on.
  player.stop();
  assert.deepEqual(
    [audioContext.sinkId, audioContext.state, audioContext.gains[0]!.connectedTo],
    ['', 'running', null],
  );
});

test('a failed connect releases the graph, and a stop during it opens no socket', async () => {
  const mute = new SplitTtsRig({ voice: '' });
  await assert.rejects(mute.player.connect('ws://127.0.0.1'), { message: 'TTS voice cannot be empty' });
  assert.equal(mute.graph.state, 'closed');

  const { player, sockets, graph } = new SplitTtsRig({ outputDeviceId: 'cable' });
  const device = Promise.withResolvers<void>();
  // Keeps the device choice open, so that the stop falls into the middle of the connect.
  graph.setSinkId = () => device.promise;
  const connecting = player.connect('ws://127.0.0.1');
  player.stop();
  // A graph that is closed before its device has answered crashes the page.
  assert.equal(graph.state, 'running');
  device.resolve();
  await assert.rejects(connecting, { message: 'TTS connection aborted: player_stopped' });
  assert.deepEqual([sockets.length, graph.state], [0, 'closed']);
});

const serverOpeningText = { text: 'This stream is translated by AI.', textSha256: 'a'.repeat(64) };
const openings: [string, (rig: SplitTtsRig) => void, played: boolean][] = [
  ['is heard to its end', (rig) => rig.end(), true],
  ['is cut off', (rig) => rig.socket.hangUp(), false],
  ['meets a provider error', (rig) => rig.socket.receive(serviceError), false],
];
for (const [fate, act, played] of openings) {
  test(`the server's opening counts as ${played ? '' : 'not '}played when it ${fate}`, async () => {
    const rig = await connectedRig({ serverOpeningText });
    const outcome = rig.player.waitForServerOpeningPlayed();
    rig.begin(500);
    act(rig);
    // The 500 ms play from 25 to 525 in all three cases, so the text is shown each time and only
    // the outcome differs. The client never requests this speech.
    await rig.clock.advance(600);
    assert.deepEqual([await outcome, rig.shown, rig.requested], [played, [serverOpeningText.text], []]);
  });
}

test('refuses an opening that is too long or has no proper digest', () => {
  // One character above the limit of 240, and a digest in capitals. Both fail in the constructor,
  // before any connect.
  for (const change of [{ text: 'x'.repeat(241) }, { textSha256: 'A'.repeat(64) }]) {
    const config = { serverOpeningText: { ...serverOpeningText, ...change } };
    assert.throws(() => new SplitTtsRig(config), { message: 'Invalid hosted opening grant' });
  }
});
