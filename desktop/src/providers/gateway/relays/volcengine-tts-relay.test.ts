import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { WebSocket } from 'ws';
import { atRate } from '../../../../../stand-ins/speech/answering/sound.ts';
import type { LineFault } from '../../../../../stand-ins/speech/faults.ts';
import { saleScript } from '../../../../../stand-ins/speech/script.ts';
import { decodeWav, encodeWav, pcmBytes, pcmSamples } from '../../../../../stand-ins/wav.ts';
import { until } from '../../../base/testing/until.ts';
import { VOICE_AWAY_CODE } from '../../../shared/providers/realtime-events.ts';
import { asRecord, type PlainRecord } from '../../../shared/values.ts';
import { appendText, commit, failure, finish, ttsSession, update } from '../testing/page.ts';
import { closeSeenBy, dialWithoutPings, startRig, type RigOptions } from '../testing/rig.ts';

const PATH = '/api/tts/volcengine';
const configure = update(ttsSession);
/** In brackets, too. */
const ALL_TEXT = '"max_length_to_filter_parenthesis":0';

/**
 * Waits for `session.created`, because the relay refuses a configuration before that. By then the
 * relay has connected, so the provider's first connection exists.
 */
async function openVoice(t: TestContext, query?: PlainRecord, gateway?: RigOptions['gateway']) {
  const rig = await startRig(t, { gateway });
  const page = await rig.openPage(PATH, query);
  await page.hear('session.created');
  return { rig, page, provider: rig.seedTts.connections[0]! };
}

test('three sentences over one connection make a playable WAV', async (t) => {
  const { rig, page } = await openVoice(t);
  const sentences = saleScript().sentences.slice(0, 3);
  page.send(configure);
  // Each sentence waits for the `response.done` of the one before it, since text is refused while
  // a clause is being spoken.
  for (const [index, { translation }] of sentences.entries()) {
    // The sentence is cut after four characters to show that the relay joins appended parts
    // without adding anything between them.
    page.send(appendText(translation.slice(0, 4)), appendText(translation.slice(4)), commit);
    await page.hear('response.done', index + 1);
  }
  page.send(finish);
  assert.deepEqual(await page.closed, [1000, 'finished']);

  const wav = decodeWav(encodeWav({ sampleRate: 24000, samples: pcmSamples(page.audio()) }));
  const spoken = sentences.map(({ sound }) => pcmBytes(atRate(sound, 24000).samples));
  // The audio of all deltas, joined and passed through a WAV, must equal the three sounds byte for
  // byte, so a lost, repeated or misaligned sample fails here.
  assert.ok(pcmBytes(wav.samples).equals(Buffer.concat(spoken)));
  assert.deepEqual(
    page.heard('response.done').map(({ response }) => asRecord(response).audio_bytes),
    spoken.map((pcm) => pcm.length),
  );
  assert.match(
    page.events.map(({ type }) => type).join(' '),
    /^session.created session.updated (response.created (response.audio.delta )+response.done ){3}session.finished$/,
  );
  assert.equal(rig.seedTts.connections.length, 1);
  // The log must not hold the spoken text, whichever entry it might be in.
  assert.ok(!JSON.stringify(rig.log).includes(sentences[0]!.translation));
});

// The preview voice is asked for in both rows but used only for English. German keeps its own
// speaker.
for (const [target, voice] of [
  ['en', 'preview'],
  ['de', 'de_female_bv081_uranus_bigtts'],
])
  test(`with a preview voice, "${target}" is spoken by ${voice}`, async (t) => {
    const { page, provider } = await openVoice(t, { target, preview_voice: 'preview' });
    page.send(update({ ...ttsSession, speech_rate: 1.3 }), appendText(' Two \n words '), commit, finish);
    await page.closed;
    assert.deepEqual(page.events[1]?.session, { voice, response_format: 'pcm', sample_rate: 24000, speech_rate: 1.3 });
    // The third request is the one that carries the text. The spaces and the line break have been
    // collapsed to 'Two words', and the ratio 1.3 has become a `speech_rate` of 30.
    assert.deepEqual(provider.requests[2]?.payload.req_params, {
      speaker: voice,
      audio_params: { format: 'pcm', sample_rate: 24000, speech_rate: 30 },
      additions: `{${ALL_TEXT}}`,
      text: 'Two words',
    });
    // The finish came while the clause ran, and waited for it.
    assert.deepEqual(
      page.events.slice(-2).map(({ type }) => type),
      ['response.done', 'session.finished'],
    );
  });

const toldLanguages = [
  ['en', `{${ALL_TEXT}}`],
  ['pt', `{${ALL_TEXT}}`],
  ['es', `{${ALL_TEXT},"explicit_language":"es-mx"}`],
  ['ja', `{${ALL_TEXT},"explicit_language":"ja"}`],
  ['id', `{${ALL_TEXT},"explicit_language":"id"}`],
  ['de', `{${ALL_TEXT}}`],
  ['fr', `{${ALL_TEXT}}`],
] as const;
for (const [target, additions] of toldLanguages)
  test(`for "${target}", the service is told ${additions}`, async (t) => {
    const { page, provider } = await openVoice(t, { target });
    page.send(...speaking, finish);
    await page.closed;
    // Requests without `req_params` drop out through the empty array. Two are left for the clause,
    // and both must carry the same additions.
    assert.deepEqual(
      provider.requests.flatMap(({ payload }) => payload.req_params ?? []).map((sent) => asRecord(sent).additions),
      [additions, additions],
    );
  });

/**
 * Two of these make 4000 characters, which still fit in a clause. One more character is refused.
 */
const half = appendText('x'.repeat(2000));
/**
 * Tests declared further up use this too. They read it only after an `await`, when the whole
 * module has been evaluated.
 */
const speaking = [configure, appendText('Hello.'), commit];
/**
 * Each row gives the messages sent after `session.created` and the one error they must lead to.
 * The text 'null' is valid JSON without a `type`, so it counts as an unsupported event and not as
 * bad JSON. A lone `half` is refused because nothing has been configured yet.
 */
const misuses: [(object | string)[], string][] = [
  [[Buffer.of(1)], '本机界面向 Seed TTS 发送了不支持的二进制控制消息'],
  [['{'], '本机界面向 Seed TTS 发送了无效 JSON'],
  [['null'], 'Seed TTS 不支持该本机控制事件'],
  [[configure, configure], 'Seed TTS 会话配置顺序不正确'],
  [[update({ ...ttsSession, sample_rate: 16000 })], 'Seed TTS 桌面链路只接受 24000 Hz PCM'],
  [[update({ ...ttsSession, speech_rate: 2.5 })], 'Seed TTS 语速必须在 0.5 至 2.0 之间'],
  [[half], 'Seed TTS 当前不能接收新文本'],
  [[...speaking, half], 'Seed TTS 当前不能接收新文本'],
  [[...speaking, commit], 'Seed TTS 当前不能提交文本'],
  [[configure, appendText(' ')], 'Seed TTS 文本为空或超过单句上限'],
  [[configure, half, half, appendText('x')], 'Seed TTS 文本为空或超过单句上限'],
  [[configure, commit], 'Seed TTS 不能提交空文本'],
  [[configure, half, half, finish], 'Seed TTS 仍有未提交文本，拒绝静默丢失'],
];
for (const [messages, message] of misuses)
  test(`fails once with ${message}`, async (t) => {
    const { rig, page, provider } = await openVoice(t);
    // Slows the provider by a minute, so that in the rows that begin with `speaking` the clause is
    // still running when the next message arrives.
    provider.strike({ kind: 'slow', byMs: 60_000 });
    page.send(...messages);
    assert.deepEqual([await page.closed, page.heard('error')], [[1011, 'seed tts failed'], [failure(message)]]);
    // The two sides are closed differently: the page gets 1011 and the provider 1001 with a reason
    // of its own.
    assert.deepEqual(await closeSeenBy(rig.seedTts), [1001, 'seed_tts_relay_failed']);
    assert.equal(rig.logged('direct.volcengine_tts.failed').length, 1);
  });

// These pages send before `session.created`, so they cannot use `openVoice`. A finish at that
// point is an orderly end, while a configuration comes too early and fails.
for (const [message, events, close] of [
  [finish, [{ type: 'session.finished' }], [1000, 'finished']],
  [configure, [failure('Seed TTS 会话配置顺序不正确')], [1011, 'seed tts failed']],
] as const)
  test(`"${message.type}" while the provider socket still opens closes with ${close[0]}`, async (t) => {
    const rig = await startRig(t, { standIns: { faults: [{ kind: 'hold-opening' }] } });
    const page = await rig.openPage(PATH);
    page.send(message);
    assert.deepEqual([await page.closed, page.events], [close, events]);
  });

test('a finish is no failure when the provider never answers the connection', async (t) => {
  const rig = await startRig(t, { standIns: { faults: [{ kind: 'silent' }] } });
  const page = await rig.openPage(PATH);
  // Waits until the provider has received a request that it will not answer, so the finish arrives
  // in the middle of the opening.
  await until(() => rig.seedTts.connections[0]?.requests.length);
  page.send(finish);
  // The relay must have taken in the finish before the clock moves. Otherwise the opening could
  // time out first and be reported as a failure.
  await page.handled();
  await rig.clock.advance(12_000);
  assert.deepEqual([await page.closed, page.events], [[1000, 'finished'], [{ type: 'session.finished' }]]);
});

test("a failed clause is told without the provider's words", async (t) => {
  const { page, provider } = await openVoice(t);
  // Silence keeps the clause from ending, so the error is sure to strike after `response.created`.
  provider.strike({ kind: 'silent' });
  page.send(...speaking);
  await page.hear('response.created');
  provider.strike({ kind: 'error', message: 'planted words' });
  assert.deepEqual(await page.closed, [1011, 'seed tts failed']);
  assert.deepEqual(page.events.at(-1), failure('Seed TTS provider rejected the synthesis session'));
});

/**
 * The first two rows differ only in the provider's words, which decide whether the text is to
 * blame. A lost line never blames the text, even when it closes with the normal code 1000.
 */
const clauseFaults: [LineFault, blamesText: boolean][] = [
  [{ kind: 'error', message: 'no readable text' }, true],
  [{ kind: 'error', message: 'the concurrency is used up' }, false],
  [{ kind: 'drop' }, false],
  [{ kind: 'close', code: 1000, reason: 'the session is over' }, false],
];
for (const [fault, blamesText] of clauseFaults)
  test(`a clause that ends with ${JSON.stringify(fault)} may ${blamesText ? 'not ' : ''}be sent again`, async (t) => {
    const { page, provider } = await openVoice(t);
    provider.strike({ kind: 'silent' });
    page.send(...speaking);
    await page.hear('response.created');
    provider.strike(fault);
    await page.closed;
    // The away code tells the page that the clause may be sent again. It is left out when the text
    // itself was refused.
    assert.equal(asRecord(page.events.at(-1)?.error).code, blamesText ? undefined : VOICE_AWAY_CODE);
  });

test('a connection that was lost between two clauses costs neither of them', async (t) => {
  const upstreams: WebSocket[] = [];
  // Keeps hold of the relay's own sockets, which the rig's view of the provider does not show.
  const dial: typeof dialWithoutPings = (...call) => {
    const socket = dialWithoutPings(...call);
    upstreams.push(socket);
    return socket;
  };
  const { page, provider } = await openVoice(t, {}, { dial });
  page.send(...speaking);
  await page.hear('response.done');
  provider.strike({ kind: 'drop' });
  // The drop has to be noticed on the relay's side first. A clause sent earlier could still go out
  // on the dying connection instead of a new one.
  await until(() => upstreams[0]!.readyState === upstreams[0]!.CLOSED);
  page.send(appendText('Again.'), commit, finish);
  assert.deepEqual(await page.closed, [1000, 'finished']);
  assert.equal(page.heard('response.done').length, 2);
});

test('a page that leaves during a clause ends the connection, and that is no failure', async (t) => {
  const { rig, page, provider } = await openVoice(t);
  provider.strike({ kind: 'silent' });
  page.send(...speaking);
  page.socket.close();
  assert.deepEqual(await closeSeenBy(rig.seedTts), [1001, 'local_seed_tts_client_closed']);
  // Leaving must log no failure and must leave no timer running.
  assert.deepEqual([rig.logged('direct.volcengine_tts.failed'), rig.clock.pendingTimers], [[], 0]);
});
