import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { startProxy, type ProxyOptions } from '../../../../stand-ins/proxy/server.ts';
import { pcmBytes } from '../../../../stand-ins/wav.ts';
import { mandarinSentences } from '../../../../tests/fixtures/speech/mandarin.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { until } from '../../base/testing/until.ts';
import { prepareHost } from '../../host/testing/started-host.ts';
import { createMemoryStore } from '../../memory/terms/memory-store.ts';
import { asRecord } from '../../shared/values.ts';
import { readRecord, skipShortPauses } from '../testing/mode-hosts.ts';
import { createFrameRecorder, eventText } from './real-api-frames.ts';

/** "欢迎大家来到直播间。", which the stand-in answers with "Welcome to the live stream, everyone." */
const speech = Buffer.from(pcmBytes(mandarinSentences[0]!.sound.samples));
/**
 * An empty half is still passed as a switch, which is how a refusal below gets an incomplete pair.
 */
const pair = (source: string, target: string) => [
  `--real-api-memory-source=${source}`,
  `--real-api-memory-target=${target}`,
];

interface Scene extends ProxyOptions {
  /** They come first, so they replace the usual ones. */
  readonly switches?: readonly string[];
  readonly recording?: Buffer;
  /**
   * Stored before the host starts, as if the seller had entered it earlier. With `enabled` false
   * it is in the memory but not among the session's phrases.
   */
  readonly sellersTerm?: { readonly sourceText: string; readonly targetText: string; readonly enabled?: boolean };
}

/**
 * The order matters: the proxy must have its address before the switches are built, and the
 * seller's term must be stored before the host starts.
 */
async function startSmoke(
  t: TestContext,
  { switches = [], recording = speech, sellersTerm, ...proxyOptions }: Scene = {},
) {
  const proxy = await startProxy({ timeScale: 0, ...proxyOptions });
  t.after(proxy.close);
  const folder = temporaryFolder(t);
  // The extension is in capitals because the smoke must accept it in either case.
  const [evidencePath, source] = [join(folder, 'evidence.json'), join(folder, 'speech.PCM')];
  writeFileSync(source, recording);
  // The path after the proxy's address must have no effect: `openProxyStream` resolves an absolute
  // path against it, which replaces it.
  const argv = [
    ...switches,
    `--real-api-smoke=${evidencePath}`,
    `--real-api-source=${source}`,
    `--proxy-base-url=${proxy.url}/any/path`,
  ];
  const run = prepareHost(t, { argv });

  // Opens the host's memory file with a store of its own and closes it again, so it is called only
  // before the start and after the exit. With `added`, the term is written first and the result
  // includes it.
  function storedTerms(added?: object) {
    const store = createMemoryStore({ filePath: join(run.userData, 'memory-v1.sqlite') });
    const { entries } = added ? store.upsert({ targetLanguage: 'en', ...added }).snapshot : store.getSnapshot();
    store.close();
    return entries;
  }
  // This is the state that `evidence` compares with, so it already contains the seller's term.
  const termsBefore = storedTerms(sellersTerm);
  skipShortPauses(run.clock);
  const { services } = await run.start();

  /** Whatever happens, the memory must be as before, and the exit code must follow the outcome. */
  async function evidence() {
    // The evidence is complete and the test term removed only by the time of the exit; an earlier
    // read could find neither.
    await run.platform.exited;
    const record = readRecord(evidencePath);
    assert.deepEqual(storedTerms(), termsBefore);
    assert.equal(run.process.exitCode, record.outcome === 'passed' ? 0 : 1);
    return record;
  }
  return { ...run, services, evidencePath, evidence, connections: proxy.qwen.connections };
}

const evidenceOf = async (t: TestContext, scene?: Scene) => (await startSmoke(t, scene)).evidence();

test('sends the whole chunks of a recording, and records the translation', async (t) => {
  // 35 chunks of 3200 bytes make 3500 ms. The 3199 bytes added below are one short of a further
  // chunk, so they must not be sent.
  const whole = speech.subarray(0, 35 * 3200);
  const { evidence, connections } = await startSmoke(t, { recording: Buffer.concat([whole, Buffer.alloc(3199)]) });
  assert.partialDeepStrictEqual(await evidence(), {
    actualProviderCall: true,
    proxyKind: 'local',
    proxyBuild: 'stand-in',
    memory: { requested: false, integrationOutcome: 'not-requested' },
    sentAudioMs: 3500,
    sourceText: '欢迎大家来到直播间。',
    finalTranslation: 'Welcome to the live stream, everyone.',
    sessionFinished: true,
    outcome: 'passed',
  });
  assert.ok(connections[0]!.audio().equals(whole));
  // With no term stored, the session has no `corpus` at all, rather than an empty one.
  assert.deepEqual(asRecord(connections[0]!.requests[0]!.session).translation, { language: 'en' });
});

test("stops at the requested duration, and takes the seller's terms along", async (t) => {
  // 5001 ms is rounded up to 51 chunks of 100 ms, hence 5100. The speech is doubled so that the
  // duration sets the end, not the length of the recording. No pair is requested, yet the seller's
  // own term still goes into the session.
  const { evidence, connections } = await startSmoke(t, {
    switches: ['--real-api-duration-ms=5001'],
    recording: Buffer.concat([speech, speech]),
    sellersTerm: { sourceText: '保温杯', targetText: 'thermos' },
  });
  assert.equal((await evidence()).sentAudioMs, 5100);
  assert.deepEqual(asRecord(connections[0]!.requests[0]!.session).translation, {
    language: 'en',
    corpus: { phrases: { 保温杯: 'thermos' } },
  });
});

/**
 * The recording says 直播间 and the answer contains "live stream". The first pair passes because case
 * is ignored. The second is heard in the source but missing from the translation, which fails the
 * run. The third is never spoken, so it proves nothing either way and the run still passes.
 */
const pairs = [
  ['直播间', 'Live Stream', 'passed', 'passed'],
  ['直播间', 'broadcast room', 'failed-target-not-observed', 'failed'],
  ['连衣裙', 'dress', 'inconclusive-source-not-observed', 'passed'],
] as const;
for (const [source, target, integrationOutcome, outcome] of pairs)
  test(`the pair ${source} and ${target} gives "${integrationOutcome}"`, async (t) =>
    assert.partialDeepStrictEqual(await evidenceOf(t, { switches: pair(source, target) }), {
      memory: { appliedCount: 1, integrationOutcome, cleaned: true },
      outcome,
    }));

test("uses a seller's equal term and keeps it", async (t) => {
  const sellersTerm = { sourceText: '直播间', targetText: 'live stream' };
  const { memory, outcome } = await evidenceOf(t, { switches: pair('直播间', 'live stream'), sellersTerm });
  assert.equal(outcome, 'passed');
  // The run has saved no entry of its own, so there is nothing to clean and the field stays
  // absent. The comparison in `evidence` shows that the seller's term is still there.
  assert.equal(asRecord(memory).cleaned, undefined);
});

/**
 * Each text is a part of the expected `failure`. Some scenes sit right at a limit: 3199 bytes are
 * one short of a chunk, while 3200 silent bytes pass the input check and fail only for want of a
 * translation. This test file itself serves as a source that exists but has the wrong extension.
 * The full-width ｔ恤 counts as the same term as T恤, so its other translation is a conflict. The
 * disabled term is found and reused, but is missing from the session's phrases.
 */
const refusals: [string, Scene][] = [
  ['真实接口烟测缺少安全代理地址', { switches: ['--proxy-base-url='] }],
  ['正式代理必须使用 HTTPS', { switches: ['--proxy-base-url=http://proxy.test'] }],
  ['真实接口烟测找不到用户音频 PCM', { switches: ['--real-api-source=missing.pcm'] }],
  ['真实接口烟测只接受明确的 16 kHz 单声道 PCM 文件', { switches: [`--real-api-source=${import.meta.filename}`] }],
  ['用户音频 PCM 太短', { recording: Buffer.alloc(3199) }],
  ['千问真实服务未配置', { qwenConfigured: false }],
  ['必须同时提供中文原词和固定译法', { switches: pair('直播间', '') }],
  ['已有不同的固定译法', { switches: pair('ｔ恤', 'tee'), sellersTerm: { sourceText: 'T恤', targetText: 'T-shirt' } }],
  [
    '本机记忆未进入真实会话快照',
    { switches: pair('T恤', 'tee'), sellersTerm: { sourceText: 'T恤', targetText: 'tee', enabled: false } },
  ],
  [
    '无法建立真实 Qwen WebSocket',
    { switches: pair('直播间', 'live stream'), faults: [{ kind: 'refuse', status: 401 }] },
  ],
  ['千问真实服务返回错误', { faults: [{ kind: 'error' }] }],
  ['无法识别的协议帧', { faults: [{ kind: 'frame', frame: '[]' }] }],
  ['提前断开连接', { faults: [{ kind: 'drop' }] }],
  ['未收到可复核的千问翻译事件', { recording: Buffer.alloc(3200) }],
];
// Through `evidenceOf`, each refusal also has to leave the memory unchanged and exit with 1.
for (const [failure, scene] of refusals)
  test(`fails with "${failure}"`, async (t) =>
    assert.match(String((await evidenceOf(t, scene)).failure), new RegExp(failure)));

test("records a provider's error without its words", async (t) => {
  // The message has 25 characters, and that length is what the evidence may show of it.
  const evidence = await evidenceOf(t, { faults: [{ kind: 'legacy-error', message: 'quota of private-customer' }] });
  assert.partialDeepStrictEqual(evidence, {
    actualProviderCall: true,
    eventCounts: { 'legacy.error': 1 },
    providerErrors: [{ providerErrorDetailLength: 25 }],
    failure: '千问真实服务返回厂商错误',
  });
  // Searches the whole evidence, so the words may not turn up in any other field either.
  assert.doesNotMatch(JSON.stringify(evidence), /private-customer/);
});

type Smoke = Awaited<ReturnType<typeof startSmoke>>;

/** In place of a silent service: ready, one translation, and then the given event. */
function answerWith({ connections }: Smoke, lastType: string): void {
  // The order is needed: the first event ends the wait for readiness, the second counts as a first
  // translation because it is no `.done`, and the last one decides how the session ends.
  for (const event of [{ type: 'session.updated' }, { type: 'response.text.text', text: 'Hi' }, { type: lastType }])
    connections[0]!.strike({ kind: 'frame', frame: JSON.stringify(event) });
}

test('an error after readiness fails the run, but all the audio is still sent', async (t) => {
  const smoke = await startSmoke(t, { recording: Buffer.alloc(9600), faults: [{ kind: 'silent' }] });
  // The first request shows that the socket is open and the session was asked for, so there is a
  // connection to answer on.
  await until(() => smoke.connections[0]?.requests.length);
  answerWith(smoke, 'item.failed');
  assert.partialDeepStrictEqual(await smoke.evidence(), {
    errors: ['千问真实服务返回错误'],
    firstTranslation: 'Hi',
    outcome: 'failed',
  });
  // The last chunks may still be on their way when the evidence is there, so this waits for them.
  // 9600 bytes are three chunks.
  await until(() => smoke.connections[0]!.audio().length === 9600);
});

test('a term that cannot be removed fails the outcome, and leaves the exit code', async (t) => {
  const smoke = await startSmoke(t, { switches: pair('直播间', 'live stream'), faults: [{ kind: 'silent' }] });
  await until(() => smoke.connections[0]?.requests.length);
  // Closed only after the session was requested: by then the term is saved, so its removal is the
  // step that fails.
  smoke.services.memoryStore!.close();
  answerWith(smoke, 'session.finished');
  // Not `evidence()`, which would demand an unchanged memory and an exit code that follows the
  // outcome; neither holds here.
  await smoke.platform.exited;
  assert.partialDeepStrictEqual(readRecord(smoke.evidencePath), {
    errors: ['真实烟测记忆清理失败：记忆库已经关闭'],
    memory: { cleaned: false },
    outcome: 'failed',
  });
  // The exit code was settled while the run still counted as passed.
  assert.equal(smoke.process.exitCode, 0);
});

/**
 * The clock moves by exactly the limit for one answer. Quitting ends the same wait through the
 * abort signal instead.
 */
const silences: [string, (smoke: Smoke) => unknown][] = [
  ['等待 Qwen session.updated 超时', ({ clock }) => clock.advance(12_000)],
  ['程序在测试结束前退出', ({ quit }) => quit()],
];
for (const [failure, end] of silences)
  test(`a silent service ends with "${failure}", and the test term is removed`, async (t) => {
    const smoke = await startSmoke(t, { switches: pair('直播间', 'live stream'), faults: [{ kind: 'silent' }] });
    // Ending the run before this point could stop it before the term is saved, and `cleaned` would
    // prove nothing.
    await until(() => smoke.connections[0]?.requests.length);
    await end(smoke);
    assert.partialDeepStrictEqual(await smoke.evidence(), {
      actualProviderCall: false,
      memory: { cleaned: true },
      failure,
    });
  });

test('only a growing text is a first translation, and frames that are no JSON are ignored', () => {
  const frames = createFrameRecorder(
    () => false,
    () => 7,
  );
  // The first two are no JSON and leave no trace. The third is a valid event with an awkward name,
  // and the last sets the final translation but not the first.
  for (const frame of ['', '{"cut', '{"type":"__proto__"}', '{"type":"response.text.done","text":"One."}'])
    frames.receive(frame);
  assert.partialDeepStrictEqual(frames.heard(), { firstTranslationAtMs: null, finalTranslation: 'One.' });
  for (const text of ['Tw', 'Two']) frames.receive(JSON.stringify({ type: 'response.audio_transcript.text', text }));
  assert.partialDeepStrictEqual(frames.heard(), { firstTranslation: 'Tw', translationTranscript: 'One. Tw Two' });
  // Compared as text, because a `__proto__` key in an object literal sets the prototype instead of
  // making a property.
  assert.equal(
    JSON.stringify(frames.tally().eventCounts),
    '{"__proto__":1,"response.text.done":1,"response.audio_transcript.text":2}',
  );
  assert.deepEqual(frames.tally().errors, []);
});

test("an event's text is the first of its places that is not blank", () => {
  // The blank transcript and the number are passed over, and the line break becomes a space.
  assert.equal(eventText({ transcript: ' ', text: 3, result: { text: ' a\n b ' } }), 'a b');
  assert.equal(eventText({ response: { output: [{ content: [{ text: 'x'.repeat(2001) }] }] } }).length, 2000);
  assert.equal(eventText({ response: { output: 'none' } }), '');
});
