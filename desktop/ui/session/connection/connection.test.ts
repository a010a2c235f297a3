/*
 * Drives whole sessions over a simulated clock against a scripted provider, and pins down what
 * becomes of speech, voice and notices when connections fail, age or are replaced. A test sets the
 * provider's condition on `rig.provider`, breaks the line or feeds frames, lets time pass on the
 * rig, and then compares the recorded events, the session's state and the sentence numbers in
 * `rig.spoken` or `rig.heardWhole`. The condition has to be set before `hangUp()`, since recovery
 * may start connecting as soon as the line drops. `rig.provider.socket` moves on to newer
 * connections, so tests that need the old one keep a reference to it first. The delays expected
 * here come from the counters in `ConnectionRecovery`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asRecord } from '../../../src/shared/values.ts';
import { ANSWERS_WITHIN_MS } from '../hearing/assumptions.ts';
import { MUSIC, ROOM } from '../testing/numbered-sentences.ts';
import { answerFrames, qwenFrames } from '../testing/qwen-turn.ts';
import type { FarSocket } from '../testing/scripted-provider.ts';
import { QWEN, SessionRig, VOLCENGINE } from '../testing/session-rig.ts';

/**
 * Reads the terms from the session settings that the provider's current connection was sent, and
 * so shows what the far side knows, not what the session believes it has set.
 */
const sentPhrases = ({ provider }: SessionRig) =>
  asRecord(asRecord(provider.socket.session.translation).corpus).phrases;

// The delays add up to 15 seconds: with attempts that fail at once, the tries come about 1, 3, 7
// and 15 seconds after the break. The line is back before the fourth, so exactly four delays are
// recorded. One sentence before the break, five during it and one after make the seven that must
// be spoken, in order and without repeats.
test('speech waits through an outage and is replayed, and a correction is still possible afterwards', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.wait(1000);
  await rig.say(5);
  rig.provider.down.translation = false;
  await rig.wait(10_000);
  assert.deepEqual(rig.column('provider.translation_reconnect_attempt', 'delayMs'), [1000, 2000, 4000, 8000]);
  assert.ok(rig.messages.includes('翻译连接已恢复，暂存音频按顺序继续发送。'));
  await rig.say();
  await rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' }));
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6, 7]);
});

// Nothing has been said before the break, so all thirty sentences come out of the buffered audio.
// The one said after the recovery is the thirty-first, and shows that the voice was not switched
// off by the backlog.
test('the voice speaks all thirty sentences of a long outage, and stays on', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.say(30);
  rig.provider.down.translation = false;
  await rig.clock.advance(45_000);
  await rig.say();
  await rig.stop();
  assert.equal(rig.spoken.length, 31);
});

// As `link.everReady` is still false, `recover()` runs through its three first delays, 1 + 3 + 8 =
// 12 seconds, well within the 30 waited here. Then it records the exhaustion and pauses itself.
// Only the connection is given up: the session goes on, and with it the microphone.
test('a provider that was never ready gets three more attempts, and the microphone stays on', async () => {
  const rig = new SessionRig(QWEN);
  rig.provider.down.translation = true;
  assert.equal(await rig.until(rig.begin()), 'recovering');
  await rig.wait(30_000);
  assert.deepEqual(rig.column('provider.translation_reconnect_attempt', 'delayMs'), [1000, 3000, 8000]);
  assert.equal(rig.recorded('provider.translation_reconnect_exhausted').length, 1);
  assert.equal(rig.session.translationRecoveryState.attempt, 3);
  assert.equal(rig.microphones[0]?.stopped, false);
  await rig.stop();
});

/**
 * Each row holds the message, the fault expected and, for some, the provider's error code. Several
 * rows guard against matching too freely: the log number 20260403101112 contains the digits 403
 * but is no refusal, "unsupported protocol" of the SSL library is no refused setting, and "Too
 * many requests" caused by the system's capacity is no spent quota. A new rule for one row has to
 * leave the others as they are.
 */
const rejections = [
  ['Unexpected server response: 401', 'keyRefused'],
  ['Unexpected server response: 403 (quota)', 'quotaSpentFromStart'],
  ['You exceeded your current requests list.', 'quotaSpentFromStart'],
  ['Workspace access denied.', 'keyRefused'],
  ['Workspace endpoint is invalid.', 'keyRefused', 'BadRequest.IllegalEndpoint'],
  ['The model `m` does not exist or you do not have access to it.', 'keyRefused'],
  ['requested resource not granted', 'keyRefused'],
  ["Voice 'Ethan' is not supported.", 'settingsRefused'],
  ["<400> InternalError.Algo.InvalidParameter: unknown language 'fa'", 'settingsRefused'],
  ['Input data may contain inappropriate content.', 'settingsRefused', 'DataInspectionFailed'],
  ['internal error, log 20260403101112', 'neverConnected'],
  ['error:0A000102:SSL routines::unsupported protocol', 'neverConnected'],
  ['Too many requests. They are throttled due to system capacity limits.', 'neverConnected'],
  ['Too many requests.', 'neverConnected', 'ModelServingError'],
  ['Commodity has not purchased yet.', 'quotaSpentFromStart', 'CommodityNotPurchased'],
  ['Unsupported model.', 'keyRefused', 'model_not_supported'],
  ['Unable to download the file for data inspection.', 'settingsRefused', 'InvalidParameter.DataInspection'],
  ['Payload too large.', 'settingsRefused', 'BadRequest.TooLarge'],
] as const;
// Where a row has no third element, `code` is undefined and the fault must follow from the message
// alone. The handshake keeps failing the same way, so after 12 seconds of delays the attempts are
// used up, and the fault read after 30 seconds is the one that remains.
for (const [message, fault, code] of rejections)
  test(`a provider that always answers “${message}” leaves the fault ${fault}`, async () => {
    const rig = new SessionRig(QWEN);
    rig.provider.answerHandshake = (socket) => socket.receive({ type: 'error', error: { code, message } });
    await rig.until(rig.begin());
    await rig.wait(30_000);
    assert.equal(rig.session.standingFault, fault);
    await rig.stop();
  });

// With delays of 1, 2 and 4 seconds, refusals have come about 1 and 3 seconds after the break when
// the first check is made, and nothing is told yet. By the second check, at 15 seconds, the one at
// about 7 has been added, and the limit counts as lasting.
test('a limit on the connections is told only when it lasts', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.answerHandshake = (socket) => socket.receive({ type: 'error', error: { message: 'HTTP 429' } });
  rig.provider.socket.hangUp();
  await rig.wait(5000);
  assert.equal(rig.session.standingFault, null);
  await rig.wait(10_000);
  assert.equal(rig.session.standingFault, 'quotaSpent');
  await rig.stop();
});

test('a service that stays away while the network is up is told after a minute, until it is back', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.wait(30_000);
  assert.equal(rig.session.standingFault, null);
  await rig.wait(40_000);
  assert.equal(rig.session.standingFault, 'serviceAway');
  // No time passes between these lines, so the fault is worked out anew whenever it is read. While
  // the membership service cannot be reached either, the provider is not blamed; once it can be,
  // the same outage counts again.
  rig.facts.membershipReachable = false;
  assert.equal(rig.session.standingFault, null);
  rig.facts.membershipReachable = true;
  rig.provider.down.translation = false;
  await rig.wait(30_000);
  assert.equal(rig.session.standingFault, null);

  // Loud music has the sound connection renewed, and that is no outage yet.
  await rig.say();
  rig.background = MUSIC.map((chunk) => chunk.map((sample) => 3 * sample));
  // The renewal now gets a socket but no answer to its handshake, and so hangs until the attempt
  // times out.
  rig.provider.answerHandshake = () => {};
  const connections = rig.provider.translationSockets.length;
  while (rig.provider.translationSockets.length === connections) await rig.wait(100);
  // Five seconds lie beyond the three for which `isOutage` keeps a renewal from the seller, and
  // well before the 20 at which the attempt is given up. The session is therefore reconnecting for
  // all to see, and still must not name a fault.
  await rig.wait(5000);
  assert.equal(rig.session.translationRecoveryState.reconnecting, true);
  assert.equal(rig.session.standingFault, null);
  rig.provider.answerHandshake = null;
  await rig.stop();
});

// Unlike the limit on connections above, a refused key is told within five seconds. This provider
// has been ready before, so the attempts do not run out, and the first one that succeeds takes the
// fault away.
test('a key that is refused only for a while leaves no fault', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.answerHandshake = (socket) => socket.receive({ type: 'error', error: { message: 'HTTP 403' } });
  rig.provider.socket.hangUp();
  await rig.wait(5000);
  assert.equal(rig.session.standingFault, 'keyRefused');
  rig.provider.answerHandshake = null;
  await rig.wait(30_000);
  assert.equal(rig.session.standingFault, null);
  await rig.stop();
});

test('a correction is refused during speech; in a pause its terms reach every later connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak();
  await assert.rejects(rig.session.applySessionCorrection({ 特价: 'on offer' }), /请停顿片刻/);
  await rig.wait(1500);
  // Not awaited yet, so that the next call meets a handoff that is still under way and is refused
  // for that reason, not for speech.
  const corrected = rig.session.applySessionCorrection({ 特价: 'on offer' });
  await assert.rejects(rig.session.applySessionCorrection({}), /另一个会话交接/);
  await rig.until(corrected);
  rig.provider.socket.hangUp();
  await rig.say(2);
  // The first connection, the one made for the correction and the one after the hang-up. Only the
  // second was a handoff, which is why a single acknowledged close is recorded below. The third
  // must carry the corrected term as well as the one that the session began with.
  assert.equal(rig.provider.translationSockets.length, 3);
  assert.deepEqual(sentPhrases(rig), { 汀帆: 'Tingfan', 特价: 'on offer' });
  assert.deepEqual(rig.column('provider.session_handoff_previous_closed', 'sessionFinishedAcknowledged'), [true]);
  await rig.stop();
});

// The second connection comes from the recovery, which must ask for the same settings as the start
// did. The comparison is partial: it leaves other fields of the session open, but checks the voice
// in both places where it is sent.
test('each connection is asked for the language and the voice that the seller has chosen', async () => {
  const rig = await new SessionRig({ ...QWEN, targetLanguage: 'ja', nativeVoice: 'Ethan' }).start();
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.stop();
  const chosen = {
    modalities: ['text', 'audio'],
    sample_rate: 16_000,
    translation: { language: 'ja' },
    voice: 'Ethan',
    audio: { output: { voice: 'Ethan' } },
  };
  const sessions = rig.provider.translationSockets.map(({ session }) => session);
  assert.partialDeepStrictEqual(sessions, [chosen, chosen]);
});

test('speech that begins during a handoff keeps the old connection', async () => {
  const rig = await new SessionRig(QWEN).start();
  // `assert.rejects` takes hold of the promise at once, so the refusal is already handled when it
  // comes in the middle of `say()`. Awaiting it here would let the handoff finish before anyone
  // speaks.
  const refused = assert.rejects(rig.session.applySessionCorrection({ 特价: 'on offer' }), /请停顿片刻/);
  await rig.say();
  await refused;
  // `provider.socket` is by now the new connection, given up because speech began. The sentence
  // was spoken through the old one, which had to stay open for it.
  assert.deepEqual(rig.provider.socket.closedWith, [4000, 'fresh_local_candidate_during_handoff']);
  assert.deepEqual(rig.spoken, [1]);
  await rig.stop();
});

// The `ended` event makes the session open another microphone, and 100 ms later that one is still
// calibrating. Speech in this stretch has to hold off a handoff just as it does later, or the
// correction would cut the sentence.
test('no handoff cuts a sentence that is spoken while a reopened microphone calibrates', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.microphones[0]!.emit('ended');
  await rig.wait(100);
  await rig.speak();
  await assert.rejects(rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' })), /请停顿片刻/);
  await rig.stop();
});

test('an aged Qwen connection rolls over in a pause, also after a blank partial', async () => {
  const rig = await new SessionRig(QWEN).start();
  // This partial names a sentence but holds no text. If it counted as an open sentence, the
  // rollover would wait for an end that never comes.
  rig.provider.socket.receive({ type: 'response.text.text', item_id: 'translation-1', text: '', stash: '' });
  // With the sentence that follows, the connection gets to about 240 seconds, the age that the
  // other rollover tests also use. The rollover is then due, but has to wait for a long enough
  // pause.
  await rig.clock.advance(238_000);
  await rig.say();
  assert.equal(rig.provider.translationSockets.length, 1, 'the pause is too short so far');
  await rig.wait(2000);
  assert.equal(rig.recorded('provider.translation_rollover_completed').length, 1);
  await rig.say();
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

test('sentences that faults cut off do not use up the parser', async () => {
  const rig = await new SessionRig(QWEN).start();
  // Opens 64 sentences under different ids and ends none of them. Sealing the connection resets
  // the translation stream, which has to let go of them all; otherwise the sentences of the next
  // connection would find no room.
  for (let unit = 0; unit < 64; unit++)
    rig.provider.socket.receive({ type: 'response.text.delta', item_id: `cut-${unit}`, delta: 'It' });
  rig.provider.socket.hangUp();
  await rig.say(2);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

test('a provider that ends the session of its own accord is left at once, also when the socket stays open', async () => {
  for (const road of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(road).start();
    rig.provider.socket.receive({ type: 'session.finished' });
    // Long enough for a first delay of 1000 ms and the handshake after it. The far side has only
    // announced its end and not closed the socket, so the session has to close it itself, as
    // `#seal()` does for a socket that is still open.
    await rig.wait(1500);
    assert.equal(rig.provider.translationSockets.length, 2);
    await rig.stop();
  }
});

test('a provider that stays silent under long speech is replaced', async () => {
  const rig = await new SessionRig(QWEN).start();
  // Before the first sentence a sound without any pause passes for music.
  await rig.say();
  rig.provider.silent = true;
  // The 20 seconds hold five sentences, numbers 2 to 6. The stall has to be noticed during the
  // speech, and what the silent connection was sent must go again to its replacement, or some of
  // the five would be missing below.
  await rig.speak(20_000);
  rig.provider.silent = false;
  assert.equal(rig.recorded('provider.upstream_stalled').length, 1);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2, 3, 4, 5, 6]);
});

/** The provider stops in the middle of the next sentence's voice. Returns the frames that it still owes. */
async function breakOffVoice(rig: SessionRig) {
  const { provider } = rig;
  provider.silent = true;
  const sentence = await rig.speak();
  // The frames place the sentence in the last 600 ms of what this socket has heard, so that the
  // answer refers to audio that was really sent on this connection.
  const end = provider.socket.heardMs;
  const frames = qwenFrames({ sentence, start: end - 600, end }, true).slice(1);
  // The cut falls right after the first packet of the voice. If that packet is at index 5, `sent`
  // is 6: the frames 0 to 5 go out, and those from 6 on are returned for the caller to deliver
  // later, or never.
  const sent = 1 + frames.findIndex(({ type }) => type === 'response.audio.delta');
  provider.socket.receive(...frames.slice(0, sent));
  return frames.slice(sent);
}

test('a provider that falls silent in the middle of a voice is replaced before the voice counts as lost', async () => {
  // With 0 the broken voice belongs to the very first sentence of the session, with 1 to one after
  // a sentence that went well. The slice gives [1] and [1, 2]. After 13 seconds of silence the
  // sentence must be heard whole from the replacement, and no fault may stand.
  for (const sentencesBefore of [0, 1]) {
    const rig = await new SessionRig(QWEN).start();
    await rig.say(sentencesBefore);
    await breakOffVoice(rig);
    await rig.wait(13_000);
    rig.provider.silent = false;
    await rig.wait(4000);
    assert.equal(rig.session.standingFault, null);
    assert.deepEqual(rig.heardWhole, [1, 2].slice(0, sentencesBefore + 1));
    await rig.stop();
  }
});

test('a voice that goes on after ten seconds is heard to its end, and not repeated', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  const rest = await breakOffVoice(rig);
  // Kept because `provider.socket` may soon be another connection. The rest of the voice has to
  // come from the one that began it.
  const { socket } = rig.provider;
  await rig.wait(11_000);
  for (const frame of [...rest, { type: 'session.finished' }]) {
    socket.receive(frame);
    if (frame.type === 'response.audio.delta') await rig.wait(2000);
  }
  rig.provider.silent = false;
  await rig.say();
  assert.equal(rig.provider.translationSockets.length, 2);
  // The first sample tells the voices apart. Three sentences give three values; if the second
  // connection had repeated sentence 2, its slightly different voice would add a fourth, even
  // though the list of sentences heard might look right.
  const voices = new Set(rig.graphs.flatMap(({ sources }) => sources.map(({ samples }) => samples[0])));
  assert.equal(voices.size, 3, 'a second connection speaks a little differently');
  await rig.stop();
  assert.deepEqual(rig.heardWhole, [1, 2, 3]);
});

// Two ways in which the silence cannot be laid at the provider's door: a question to the service
// that never gets an answer, and one that fails. The first lasts 15.5 seconds and the second 40,
// both longer than the 13 after which a silent provider was replaced above.
for (const [away, hangMs, ask] of [
  ['the host stands still', 15_500, () => new Promise<never>(() => {})],
  ['the membership service is away', 40_000, () => Promise.reject(new Error('No answer'))],
] as const)
  test(`a voice that stops while ${away} goes on afterwards, and so do all later ones`, async () => {
    const rig = new SessionRig({ ...QWEN, apiSource: 'platform' });
    const urls = { translation: 'ws://127.0.0.1/platform/qwen' };
    rig.facts.hostedSession = {
      sessionId: 'p',
      urls,
      translationOutputMode: 'audio',
      nativeAudioWithOpeningTts: false,
    };
    await rig.start();
    await rig.say();
    const rest = await breakOffVoice(rig);
    rig.askService = ask;
    await rig.wait(hangMs);
    assert.equal(rig.session.standingFault, null);
    // The rest goes to the current socket, which must still be the one that began the voice.
    // Sentence 2 is then completed rather than said again, and sentence 3 shows that the voice has
    // not been switched off.
    rig.provider.socket.receive(...rest);
    rig.provider.silent = false;
    await rig.say();
    await rig.stop();
    assert.deepEqual(rig.heardWhole, [1, 2, 3]);
  });

test('what a provider misses while it hangs in the middle of an answer is translated all the same', async () => {
  for (const road of [QWEN, VOLCENGINE]) {
    const rig = await new SessionRig(road).start();
    await rig.say();
    const { provider } = rig;
    // The answer to the second sentence is still on its way when the provider falls silent, and
    // the third is spoken into that silence. Neither may be taken for translated just because its
    // audio was sent. The fourth comes when the provider answers normally again.
    provider.lagMs = 12_000;
    await rig.say();
    provider.silent = true;
    await rig.wait(3000);
    await rig.speak();
    await rig.wait(9000);
    Object.assign(provider, { silent: false, lagMs: 0 });
    await rig.say();
    await rig.wait(5000);
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2, 3, 4]);
  }
});

test('a sentence whose voice never ends is repeated only once', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  const { provider } = rig;
  const withoutEnd = qwenFrames({ sentence: 2, start: 0, end: 600 }, true).filter(
    ({ type }) => type !== 'response.audio.done',
  );
  // Each connection that the incident reaches answers the sentence with a voice that lacks its
  // closing frame. The current socket exists already, so the incident is applied to it by hand.
  // The repeat on the second connection thus fails in the same way, and after a minute there must
  // still be only two connections: without a limit the sentence would go round for ever.
  provider.incident = (socket) => (socket.spoilt = () => socket.receive(...withoutEnd));
  provider.incident(provider.socket);
  await rig.speak();
  await rig.wait(60_000);
  assert.deepEqual([provider.translationSockets.length, rig.session.standingFault], [2, null]);
  await rig.stop();
});

test('nobody has caught up while a sentence of 20 seconds ago waits for its translation', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.say();
  rig.provider.silent = true;
  await rig.speak();
  await rig.wait(15_000);
  // Here 0 means that the audience has caught up, and null that this cannot be said. A sentence
  // left without an answer for 15 seconds still passes as 0; at 15 + 6 = 21 seconds it no longer
  // does.
  assert.equal(rig.session.audienceQueuedMs, 0);
  await rig.wait(6000);
  assert.equal(rig.session.audienceQueuedMs, null);
  rig.provider.silent = false;
  await rig.wait(ANSWERS_WITHIN_MS);
  assert.equal(rig.session.audienceQueuedMs, 0);
  await rig.stop();
  assert.deepEqual(rig.spoken, [1, 2]);
});

test('nobody has caught up after a short outage while what was said in it is still being translated', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.lagMs = 2000;
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.say(5);
  rig.provider.down.translation = false;
  // Five sentences of about 2.1 seconds end 10.5 seconds after the break, and the attempts come at
  // about 1, 3, 7 and 15. At 16.5 the line is therefore up again, but with an answer lag of 2
  // seconds the replayed speech is not yet translated. A restored connection alone must not count
  // as having caught up.
  await rig.wait(6000);
  assert.equal(rig.session.translationRecoveryState.reconnecting, false);
  assert.equal(rig.session.audienceQueuedMs, null);
  await rig.wait(15_000);
  assert.deepEqual([rig.spoken.length, rig.session.audienceQueuedMs], [5, 0]);
  await rig.stop();
});

test('nobody has caught up after an outage while what is said since then waits behind it', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.lagMs = 1900;
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.say(7);
  rig.provider.down.translation = false;
  rig.session.noteNetworkReturned();
  // Each sentence takes 2.1 seconds, so the backlog shrinks slowly.
  for (let said = 8; said <= 23; said++) {
    await rig.say();
    // Sentences said but not yet spoken. With 12 said and 8 spoken, 4 wait and the figure must be
    // null; with 3 or fewer the test leaves it open, as the backlog may then be made up for at any
    // moment.
    const waiting = said - rig.spoken.length;
    if (waiting >= 4) assert.equal(rig.session.audienceQueuedMs, null, `${waiting} sentences wait`);
  }
  await rig.wait(30_000);
  assert.deepEqual([rig.spoken.length, rig.session.audienceQueuedMs], [23, 0]);
  await rig.stop();
});

test('once made up for, an outage no longer counts, although the provider answers six seconds late', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.socket.hangUp();
  await rig.speak(3000);
  // Taken after three seconds of speech, so that it is the new connection and its handshake is
  // already over. From here on only the answers come six seconds late.
  const { socket } = rig.provider;
  const answer = socket.receive.bind(socket);
  socket.receive = (...frames) => void rig.clock.setTimer(() => answer(...frames), 6000);
  for (let said = 0; said < 12; said++) {
    await rig.wait(800);
    await rig.speak(1500);
    // Checked in the middle of a sentence. The first four rounds leave time to make up for the
    // outage; after that the steady lateness must not be mistaken for a backlog that the outage
    // left behind.
    if (said >= 4) assert.notEqual(rig.session.audienceQueuedMs, null, `${said} sentences later`);
    await rig.speak(1500, { goesOn: true });
  }
  await rig.stop();
});

test('nobody has caught up after an outage while what was said in it waits for a separate voice', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.separateVoiceMs = 2500;
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.say(7);
  rig.provider.down.translation = false;
  rig.session.noteNetworkReturned();
  await rig.wait(1000);
  assert.equal(rig.session.translationRecoveryState.reconnecting, false);
  // Ends at the sixth of seven sentences, because what remains of the last may rightly be under
  // two seconds. Until then the session either gives no figure or one that allows for the voices
  // still to come, each of which takes 2.5 seconds.
  for (; rig.spoken.length < 6; await rig.wait(500)) {
    const behindMs = rig.session.audienceQueuedMs;
    assert.ok(behindMs === null || behindMs >= 2000, `${behindMs} ms after ${rig.spoken.length} of 7`);
  }
  await rig.wait(20_000);
  assert.deepEqual([rig.spoken.length, rig.session.audienceQueuedMs], [7, 0]);
  await rig.stop();
});

for (const road of [QWEN, VOLCENGINE]) {
  test(`${road.provider} is known to hear late what counts as sent`, async () => {
    const rig = await new SessionRig(road).start();
    const behindMs = () => rig.session.translationRecoveryState.heardLateMs;
    await rig.say(20);
    assert.ok(behindMs() < 2000);
    const { socket } = rig.provider;
    const hear = socket.send.bind(socket);
    // The session's call returns at once, and so the frame counts as sent, but the provider gets
    // it ten seconds later. Only the provider's answers can give this away. `bind` keeps the
    // original method tied to its socket.
    socket.send = (frame) => void rig.clock.setTimer(() => hear(frame), 10_000);
    await rig.say(8);
    for (let said = 0; said < 4; said++) {
      await rig.say();
      assert.ok(behindMs() >= 8000, `${behindMs()} ms`);
    }
    // Longer than the ten seconds of delay, so all the speech held back has arrived and been
    // answered, and the figure has to come down again.
    await rig.wait(12_000);
    assert.ok(behindMs() < 2000);
    await rig.stop();
  });

  test(`no upload is blamed for ${road.provider} when it answers late, and twelve seconds are told`, async () => {
    for (const lateMs of [6000, 12_000]) {
      const rig = await new SessionRig(road).start();
      await rig.say(20);
      const { socket } = rig.provider;
      const answer = socket.receive.bind(socket);
      socket.receive = (...frames) => void rig.clock.setTimer(() => answer(...frames), lateMs);
      await rig.say(8);
      for (let said = 0; said < 4; said++) {
        await rig.say();
        const { unsentMs, heardLateMs } = rig.session.translationRecoveryState;
        // Nothing may be reported as unsent in either case, since the upload is not to blame.
        // Answers that are six seconds late stay below the ten seconds tested here, and those that
        // are twelve late exceed it.
        assert.deepEqual([unsentMs, heardLateMs >= 10_000], [0, lateMs > 10_000], `${heardLateMs} ms`);
      }
      await rig.stop();
    }
  });
}

test('a seller who speaks on and on is still told how far the audience is behind', async () => {
  const rig = await new SessionRig(QWEN).start();
  await rig.speak(1000);
  const answer = answerFrames({ sentence: 1, start: 0, end: 0 }, true);
  // `splice(4)` leaves the first four frames in `answer` and hands over the rest, of which one
  // text frame and one voice packet are kept. The loop repeats them without ever ending the
  // sentence, so a figure that waited for an end would never come.
  const [text, , packet] = answer.splice(4);
  rig.provider.socket.receive(...answer);
  for (let second = 0; second < 25; second++) {
    await rig.speak(1000, { goesOn: true });
    rig.provider.socket.receive(text, ...Array.from({ length: 15 }, () => packet));
  }
  assert.ok(rig.session.audienceQueuedMs! >= 6000);
  await rig.stop();
});

test('how far a separate voice is behind counts all that was said since, also after the voice was lost', async () => {
  const rig = await new SessionRig(VOLCENGINE).start();
  rig.provider.separateVoiceMs = 3000;
  for (let said = 0; said < 40; said++) {
    await rig.speak();
    await rig.wait(400);
  }
  const assertCounted = () => {
    const { spoken, session } = rig;
    // A lower bound of one second for each sentence still to be spoken. If number 19 was the last
    // one heard, 39 - 19 = 20 remain, and the figure must be at least 20,000 ms.
    assert.ok(session.audienceQueuedMs! >= 1000 * (39 - spoken.at(-1)!), `${session.audienceQueuedMs} ms`);
  };
  assertCounted();
  rig.provider.voiceSockets.at(-1)!.hangUp();
  // Right after the voice's socket is lost there is no figure at all, rather than one that leaves
  // out the sentences waiting for it. Ten seconds later the full backlog must be counted again.
  assert.equal(rig.session.audienceQueuedMs, null);
  await rig.wait(10_000);
  assertCounted();
  await rig.passTime(100_000);
  assert.equal(rig.session.audienceQueuedMs, 0);
  await rig.stop();
});

test('how far the audience is behind is told only once an outage has been made up for', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.lagMs = 80;
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  // Thirty rounds of 3.5 seconds make an outage of 105 seconds. After the return there is no
  // figure at 2.5 seconds, while the backlog is still being translated; one second later its voice
  // is waiting to be heard, and the figure must show it.
  for (let said = 0; said < 30; said++) {
    await rig.speak(3000);
    await rig.wait(500);
  }
  rig.provider.down.translation = false;
  rig.session.noteNetworkReturned();
  await rig.wait(2500);
  assert.equal(rig.session.audienceQueuedMs, null);
  await rig.wait(1000);
  assert.ok(rig.session.audienceQueuedMs! >= 6000);
  await rig.stop();
});

/**
 * Each row gives the reason with which the session closes the socket, the reason recorded for a
 * first handshake, and what the far side does. In the last row neither the broken JSON nor
 * `session.created` completes or ends the handshake, so that it runs into its timeout.
 */
const handshakeFailures: [closeReason: string, reason: string, answer: (socket: FarSocket) => void][] = [
  ['provider_rejected', 'provider-rejected', (socket) => socket.receive({ type: 'error' })],
  ['server_vad_unconfirmed', 'protocol-boundary', (socket) => socket.receive({ type: 'session.updated', session: {} })],
  ['socket_error', 'transport', (socket) => socket.fail()],
  ['socket_closed_before_ready', 'socket-closed', (socket) => socket.hangUp()],
  ['handshake_timeout', 'timeout', (socket) => socket.receive('{', { type: 'session.created' })],
];
for (const [closeReason, reason, answer] of handshakeFailures) {
  test(`a first handshake that ends with "${closeReason}" is tried again, and speech waits for it`, async () => {
    const rig = new SessionRig(QWEN);
    rig.provider.answerHandshake = answer;
    assert.equal(await rig.until(rig.begin()), 'recovering');
    assert.deepEqual(rig.column('provider.initial_handshake_recovering', 'reason'), [reason]);
    // A socket that the far side hung up was not closed by the session, hence null in that one
    // case.
    assert.deepEqual(rig.provider.socket.closedWith, reason === 'socket-closed' ? null : [4000, closeReason]);
    assert.equal(rig.shown.microphone, '正在连接翻译服务，请稍候');
    rig.provider.answerHandshake = null;
    await rig.say();
    assert.equal(rig.shown.microphone, '可以开始讲话');
    await rig.stop();
    assert.deepEqual(rig.spoken, [1]);
  });

  test(`a correction whose handshake ends with "${closeReason}" keeps the old connection and its terms`, async () => {
    const rig = await new SessionRig(QWEN).start();
    const old = rig.provider.socket;
    rig.provider.answerHandshake = answer;
    await assert.rejects(rig.until(rig.session.applySessionCorrection({ 特价: 'on offer' })));
    assert.deepEqual(rig.column('provider.translation_handshake_ended', 'reasonCode'), [closeReason]);
    rig.provider.answerHandshake = null;
    await rig.say();
    assert.equal(old.isOpen, true);
    old.hangUp();
    await rig.say();
    // The refused term must not have been kept for later: the connection made after the old one
    // drops is sent only the terms from before the correction.
    assert.deepEqual(sentPhrases(rig), { 汀帆: 'Tingfan' });
    await rig.stop();
    assert.deepEqual(rig.spoken, [1, 2]);
  });
}

test('a reconnect that gets no answer is given up after 20 seconds', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.answerHandshake = () => {};
  rig.provider.socket.hangUp();
  await rig.clock.advance(21_000);
  // The timeout aborts the signal given to `connect()`, and that closes the socket as cancelled,
  // before `#abandonAttempt()` gets to it. The recorded event still names the timeout as the
  // cause.
  assert.deepEqual(rig.provider.socket.closedWith, [4000, 'attempt_cancelled']);
  assert.deepEqual(rig.column('provider.translation_reconnect_failed', 'reasonCode'), ['translation_attempt_timeout']);
  rig.provider.answerHandshake = null;
  await rig.stop();
});

test('when the network returns during an attempt that still fails, the next one follows at once, but not all others', async () => {
  const rig = await new SessionRig(QWEN).start();
  const attempts = () => rig.recorded('provider.translation_reconnect_started').length;
  rig.provider.answerHandshake = () => {};
  rig.provider.socket.hangUp();
  while (attempts() < 5) await rig.clock.advance(1000);
  await rig.clock.advance(1000);
  // The fifth attempt is under way, so there is no wait to shorten, and `retrySoon()` only makes a
  // note of the return. When this attempt times out, the note shortens the wait before the sixth.
  rig.session.noteNetworkReturned();
  // After 21 seconds the sixth attempt has begun. It clears the note, so when it too times out
  // some 20 seconds later, the seventh has to sit out its full delay and has not started by the
  // end of the next 25.
  for (const durationMs of [21_000, 25_000]) {
    await rig.clock.advance(durationMs);
    assert.equal(attempts(), 6);
  }
  await rig.stop();
});

test('only a connection that has translated, or lasted, starts the delays of the reconnects anew', async () => {
  const rig = await new SessionRig(QWEN).start();
  // A sound connection sets the count to 0, and the next delay is the first, 1000. The two that
  // last only moments raise it to 1 and then 2, which gives 2000 and 4000. The translation in the
  // fourth round and the 15 seconds in the fifth each bring it back to 1000.
  for (const last of [
    () => rig.say(),
    () => rig.wait(100),
    () => rig.wait(100),
    () => rig.say(),
    () => rig.wait(15_000),
  ]) {
    await last();
    rig.provider.socket.hangUp();
    while (!rig.session.translationRecoveryState.reconnecting || !rig.provider.socket.isOpen) await rig.wait(100);
    // Lets the handshake finish. A hang-up before that would be a failed attempt and not the end
    // of a connection that had been ready.
    await rig.wait(300);
  }
  assert.deepEqual(rig.column('provider.translation_reconnect_attempt', 'delayMs'), [1000, 2000, 4000, 1000, 1000]);
  await rig.stop();
});

test('a line that drops again right after a long outage is tried again within two seconds', async () => {
  const rig = await new SessionRig(QWEN).start();
  const delays = () => rig.column('provider.translation_reconnect_attempt', 'delayMs');
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.wait(20_000);
  rig.provider.down.translation = false;
  await rig.wait(14_000);
  // These five delays make 30 seconds, so the line is up for about four when it drops again. That
  // is too short to be sound, but it counts as just one such connection: the next delay is the
  // second, 2000, and not the one after 15,000. The failed attempts of the outage leave no trace.
  assert.deepEqual(delays(), [1000, 2000, 4000, 8000, 15_000]);
  rig.provider.socket.hangUp();
  await rig.wait(2500);
  assert.deepEqual(delays().slice(5), [2000]);
  assert.equal(rig.session.translationRecoveryState.reconnecting, false);
  await rig.stop();
});

test('a provider that confirms each session and then fails is asked at most ten times a minute', async () => {
  const rig = await new SessionRig(QWEN).start();
  // The error comes 100 ms after the start and thus before any answer, so no connection gets to
  // count as sound and the delays keep growing: 1, 2, 4, 8 and 15 seconds already take up half a
  // minute. The twenty sentences must survive all of this.
  rig.provider.lagMs = 500;
  rig.provider.incident = (socket) =>
    socket.later(100, () => socket.receive({ type: 'error', error: { code: 'busy' } }));
  rig.provider.socket.hangUp();
  await rig.say(20);
  assert.ok(rig.provider.translationSockets.length <= 10);
  rig.provider.incident = null;
  await rig.stop();
  assert.equal(rig.spoken.length, 20);
});

for (const [what, background] of [
  ['silence', ROOM],
  ['a song', MUSIC],
] as const)
  test(`of a long outage in which there is only ${what} the seller reads of no lost speech`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.unheardLimitMs = Infinity;
    await rig.say();
    rig.background = [...background];
    rig.provider.down.translation = true;
    rig.provider.socket.hangUp();
    // More than the two minutes of audio that an outage can keep, so some is certainly dropped. As
    // nobody spoke, that must not be reported as lost speech.
    await rig.wait(150_000);
    rig.provider.down.translation = false;
    await rig.wait(35_000);
    assert.equal(rig.session.translationRecoveryState.reconnecting, false);
    assert.equal(rig.session.hasLostSpeech, false);
    await rig.stop();
  });

test('of an outage of over two minutes only the oldest speech is lost, and the seller is told', async () => {
  const rig = await new SessionRig(QWEN).start();
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  await rig.say();
  await rig.wait(10_000);
  await rig.say();
  // At about 2.1 seconds a sentence, the first began some 129 seconds before this wait ends and
  // the second some 117. Only the first is older than two minutes.
  await rig.wait(115_000);
  rig.provider.down.translation = false;
  // Another half a minute would cost the second sentence.
  rig.session.noteNetworkReturned();
  await rig.wait(1000);
  assert.equal(rig.session.hasLostSpeech, true);
  rig.provider.down.translation = true;
  rig.provider.socket.hangUp();
  // The notice gives way as soon as the line drops again, and returns after the recovery, although
  // nothing was said in the second outage. After the last, short break it stays away.
  assert.equal(rig.session.hasLostSpeech, false);
  await rig.wait(70_000);
  rig.provider.down.translation = false;
  rig.session.noteNetworkReturned();
  await rig.wait(3000);
  assert.equal(rig.session.hasLostSpeech, true);
  await rig.wait(30_000);
  rig.provider.socket.hangUp();
  await rig.wait(30_000);
  assert.equal(rig.session.hasLostSpeech, false, 'it stands for as long as the line drops every minute');
  await rig.stop();
  assert.deepEqual(rig.spoken, [2]);
  assert.ok(rig.recorded('audio.recovery_buffer_overflow').length > 0);
});

for (const wordsLost of [false, true])
  test(`an outage after a long opening song ${wordsLost ? 'is' : 'is not'} said to have cost words`, async () => {
    const rig = await new SessionRig(QWEN).start();
    rig.provider.unheardLimitMs = Infinity;
    rig.background = MUSIC;
    // The song alone fills more than two minutes before the first sentence. In the case without
    // lost words a break of three seconds follows, and the dropped music must not pass for speech.
    // In the other, three sentences are followed by 125 seconds of outage, which pushes the words
    // themselves out of the buffer.
    await rig.wait(130_000);
    rig.provider.down.translation = wordsLost;
    rig.provider.socket.hangUp();
    if (wordsLost) await rig.say(3);
    await rig.wait(wordsLost ? 125_000 : 3000);
    rig.provider.down.translation = false;
    rig.session.noteNetworkReturned();
    await rig.wait(1000);
    assert.equal(rig.recorded('provider.translation_recovered').length, 1);
    assert.equal(rig.session.hasLostSpeech, wordsLost);
    await rig.stop();
  });

test('a rollover waits until the voice of the last sentence has arrived', async () => {
  const rig = await new SessionRig(QWEN).start();
  const old = rig.provider.socket;
  await rig.clock.advance(240_000);
  const frames = qwenFrames({ sentence: 9, start: 0, end: 1 }, true);
  const voiceEnd = frames.find(({ type }) => type === 'response.audio.done');
  // All but the frame that ends the voice. The text is complete by now, but a rollover at this
  // point would cut off the rest of the sound.
  old.receive(...frames.filter((frame) => frame !== voiceEnd));
  await rig.wait(1000);
  assert.equal(rig.provider.socket, old);
  old.receive(voiceEnd);
  await rig.wait(1000);
  assert.equal(rig.recorded('provider.translation_rollover_completed').length, 1);
  await rig.stop();
  assert.deepEqual(rig.spoken, [9]);
});

test('a rollover that fails is not tried again for 30 seconds; what a replaced socket says is ignored', async () => {
  const rig = await new SessionRig(QWEN).start();
  const old = rig.provider.socket;
  await rig.clock.advance(240_000);
  rig.provider.down.translation = true;
  await rig.wait(29_000);
  // Only one failure after 29 seconds, so there was no second try in between. The two seconds
  // waited below go past the 30, and the try that follows succeeds.
  assert.deepEqual(rig.column('provider.translation_rollover_failed', 'oldSessionPreserved'), [true]);
  rig.provider.down.translation = false;
  rig.provider.silent = true;
  await rig.wait(2000);
  // A full answer and an error from the connection that has just been replaced. The answer must
  // leave no row, and the error must not set off a recovery: the three sockets are the first, the
  // failed one and the successful one. As the silent provider never confirms the end, the old
  // session is closed without an acknowledgement.
  old.receive(...qwenFrames({ sentence: 9, start: 0, end: 1 }, true), { type: 'error' });
  await rig.wait(3000);
  assert.deepEqual(rig.column('provider.session_handoff_previous_closed', 'sessionFinishedAcknowledged'), [false]);
  assert.equal(rig.provider.translationSockets.length, 3);
  assert.equal(rig.rows.size, 0);
  rig.provider.silent = false;
  await rig.stop();
});
