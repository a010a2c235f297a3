/*
 * Checks the rules by which the state becomes the texts and choices of the screen: checks,
 * balance, captions, comments, outputs, services and warnings. The first half feeds plain facts to
 * the describing functions, mostly as tables in which each row differs from a healthy baseline.
 * The caption test with late translations and the notice tests need more: the one plays sentences
 * through a session rig and looks every 100 ms, the others drive a real renderer state through
 * start, pause and stop. Expected warnings are taken from the message tables, so rewording one
 * there does not break the tests on precedence, while the literal Chinese texts here must be
 * changed along with their source.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ApiConnectionView, ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { LIVE_FAULTS, LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { Notice } from '../../messages/notice.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { SESSION_STOP_MESSAGES } from '../../messages/session-stop.ts';
import { failureNotice } from '../../messages/user-message.ts';
import { numberIn, sourceOf, translationOf } from '../../session/testing/numbered-sentences.ts';
import { ROADS, SessionRig } from '../../session/testing/session-rig.ts';
import type { MessageTone } from '../../state/message-line.ts';
import type { LiveMemoryContext } from '../../state/records/live-record.ts';
import { createRendererState } from '../../state/renderer-state.ts';
import { signedIn } from '../../state/testing/sample-membership.ts';
import { describeBalance, withoutPaidDemand } from './balance.ts';
import { describeCaptions, describeComments } from './captions.ts';
import { describeChecks, type CheckFacts } from './checks.ts';
import { readNotice, readStandingWarning } from './notices.ts';
import { describeOutput } from './output.ts';
import { describeServiceChoices, type ServiceChoiceFacts } from './service-choices.ts';
import type { WorkbenchReader } from './workbench-reader.ts';

/**
 * The baseline for the table below. A new fact belongs here with its harmless value; otherwise
 * every row would report its verdict as well.
 */
const ALL_WELL: CheckFacts = {
  microphoneCount: 1,
  microphone: { id: 'usb', label: '桌面麦克风' },
  microphoneHeard: true,
  routeConfirmed: true,
  outputIsVirtual: false,
  overlayVisible: true,
  accountObstacle: null,
  keyMissing: false,
  serviceUnsaved: false,
  serverUnreachable: false,
};
const NO_MICROPHONE = 'microphone attention blocks: 请选择实体麦克风并重新检测';

/**
 * Each row names the one fact that departs from `ALL_WELL` and the one line that may change with
 * it. An unreachable server changes only the network line, because the account has no obstacle
 * here and stays ready. With unsaved settings as well, those are named first. A missing key asks
 * for attention but must still allow a start.
 */
const checkCases: [Partial<CheckFacts>, string][] = [
  [{ microphoneHeard: false }, 'microphone pending blocks: 桌面麦克风，请说句话确认音量条'],
  [{ microphoneCount: 0 }, NO_MICROPHONE],
  [{ microphone: { id: '', label: '系统默认麦克风' } }, NO_MICROPHONE],
  [{ microphone: { id: 'cable', label: 'CABLE Output' } }, NO_MICROPHONE],
  [{ routeConfirmed: false }, 'audio attention allows: 本机播放：直播软件采集汀帆的声音后，观众才听得到'],
  [{ routeConfirmed: false, outputIsVirtual: true }, 'audio attention allows: 按两步说明接入声音'],
  [{ overlayVisible: false }, 'overlay attention blocks: 字幕窗已关闭'],
  [
    { accountObstacle: { text: '请先阅读并同意最新协议', remedy: 'agreements' } },
    'account attention blocks: 请先阅读并同意最新协议 (agreements)',
  ],
  [{ serverUnreachable: true }, 'network attention blocks: 连接暂时不可用，请重新检测 (recheck)'],
  [
    { serverUnreachable: true, serviceUnsaved: true },
    'network attention blocks: 服务设置尚未保存，请重新选择翻译服务。 (service)',
  ],
  [{ keyMissing: true }, 'network attention allows: 翻译服务尚未设置，请检查服务设置。 (service)'],
];
/**
 * Flattens each check into a line such as "network attention allows: … (service)", so that status,
 * blocking, text and remedy are compared together.
 */
const verdicts = (facts: CheckFacts) =>
  describeChecks(facts).map(({ id, status, blocking, detail, remedy }) =>
    [id, status, blocking ? 'blocks:' : 'allows:', detail, ...(remedy ? [`(${remedy})`] : [])].join(' '),
  );

// The network check is "pending" even here, since the connection is tested at the start. That is
// why the test forbids only "blocks" and "attention" and does not ask for "ready" throughout.
test('nothing blocks a seller who is ready', () => assert.doesNotMatch(verdicts(ALL_WELL).join(), /blocks|attention/));

for (const [difference, verdict] of checkCases)
  test(`one check changes with ${JSON.stringify(difference)}`, () => {
    // Lines that also occur in the baseline are dropped, so comparing with a list of one proves
    // two things: the expected check changed, and the other four did not.
    const changed = verdicts({ ...ALL_WELL, ...difference }).filter((one) => !verdicts(ALL_WELL).includes(one));
    assert.deepEqual(changed, [verdict]);
  });

const price = (item: string, numerator: number) => ({ item, price: { numerator, denominator: 1 } });
/**
 * One price for all three items, in millionths of a yuan per unit. The balance needs all three;
 * the next test but one leaves two out.
 */
const pricesOf = (micro: number) =>
  ['audio_input_token', 'text_output_token', 'audio_output_token'].map((item) => price(item, micro));

test('the balance lasts as long as continuous speech allows', () => {
  const balance = describeBalance(10_000_000, pricesOf(100));
  assert.equal(balance.yuan, 10);
  // The dearer rate decides: 10 yuan at 9.68 an hour last 61.98 minutes, and the started minute is
  // dropped. At 7.68 it would have been 78, which a seller who talks without a break would not
  // get.
  assert.equal(balance.estimatedMinutes, 61);
  assert.equal(balance.hourlyLow?.toFixed(2), '7.68');
  assert.equal(balance.hourlyHigh?.toFixed(2), '9.68');
});

test('without a whole price, or with a free one, the minutes are unknown', () => {
  // With only one of the three prices, the yuan can still be told, but neither an hourly rate nor
  // a duration.
  const unpriced = describeBalance(0, [price('audio_input_token', 1)]);
  assert.equal(unpriced.yuan, 0);
  assert.equal(unpriced.hourlyLow, null);
  assert.equal(unpriced.estimatedMinutes, null);
  // A rate of zero would make the balance last for ever, so the minutes are null and not infinite.
  assert.equal(describeBalance(5, pricesOf(0)).estimatedMinutes, null);
});

test('a text asks for a top-up only while the balance is known to be empty or is unknown', () => {
  const told = `${SESSION_STOP_MESSAGES.balanceExhausted} 译音与字幕已停止。`;
  const sold = { topUps: true, memberships: true };
  const after = (availableMicro: number) => withoutPaidDemand(told, { walletSnapshot: { availableMicro } }, sold);
  // An overdrawn wallet counts as empty. One millionth of a yuan is already enough to replace the
  // demand, as the next line shows, while the second sentence of the text is kept.
  for (const availableMicro of [-1, 0]) assert.equal(after(availableMicro), told);
  assert.equal(after(1), '本场因余额用完而停止。 译音与字幕已停止。');
  // No snapshot means that the balance is unknown, which is not the same as having money: the
  // demand stays.
  assert.equal(withoutPaidDemand(told, { walletSnapshot: null }, sold), told);
});

// The third argument is left out here, unlike in the test above, and the texts then send the
// seller to customer service instead of to a purchase.
for (const [code, text] of [
  ['WALLET_INSUFFICIENT', '可用翻译余额不足，请联系客服。'],
  ['MEMBERSHIP_REQUIRED', '当前账号尚未开通会员，请联系客服。'],
  ['MEMBERSHIP_EXPIRED', '会员已到期，请联系客服。'],
] as const)
  test(`where nothing is sold, ${code} reads ${text}`, () =>
    assert.equal(withoutPaidDemand(USER_MESSAGES_BY_CODE[code], { walletSnapshot: null }), text));

const FINISHED = [
  { key: 'a', source: '一', translation: 'One' },
  { key: 'b', source: '二', translation: 'Two' },
];
// The ids tell which sentences remain and whether the current line stands below them. For "二" /
// "Two", sentence b is the current line itself and leaves the finished ones. In "正在听…" / "Two",
// the translation belongs to b but the source does not, so it is taken as late and replaced by the
// translating placeholder; then both texts are placeholders and the line vanishes. "三" / "正在听…"
// stays, because a real source is worth showing before its translation.
for (const [source, translation, ids] of [
  ['', '正在听…', 'a b'],
  ['开始说话后显示译文', '正在听…', 'a b'],
  ['三', '正在听…', 'a b current'],
  ['二', 'Two', 'a current'],
  ['二', '正在翻译…', 'a b'],
  ['正在听…', 'Two', 'a b'],
  ['三', 'Three', 'a b current'],
] as const)
  test(`the captions under the line "${source}" / "${translation}" are ${ids}`, () =>
    assert.deepEqual(
      describeCaptions(FINISHED, { source, translation }).map(({ id }) => id),
      ids.split(' '),
    ));

for (const [road, settings] of Object.entries(ROADS))
  test(`${road}: a translation that comes late stands only below its own sentence`, async () => {
    const rig = await new SessionRig(settings).start();
    const { provider, rows, shown } = rig;
    // The lag is longer than the 900 ms between two sentences, so translations arrive when a later
    // sentence is already being spoken. With a shorter lag, the test would no longer meet the case
    // it is about.
    provider.lagMs = 2000;
    provider.frameGapMs = 200;
    const captions = () => {
      // Only the last two rows are handed over, as `describeCaptions` expects of its finished
      // sentences.
      const newest = [...rows].slice(-2).map(([key, [source, translation]]) => ({ key, source, translation }));
      return describeCaptions(newest, { source: shown.source ?? '', translation: shown.translation ?? '' });
    };
    // Remembers which sentences were seen with both texts. Without it, the test would also pass if
    // captions never showed a translation at all.
    const read = new Set<number>();
    async function watch(durationMs: number): Promise<void> {
      // Looks again after every 100 ms, since a wrong pair may stand for only a moment and would
      // be gone by the end.
      for (let leftMs = durationMs; leftMs > 0; leftMs -= 100) {
        await rig.wait(100);
        for (const { source, translation } of captions()) {
          const [said, translated] = [source, translation].map(numberIn);
          // A caption with a number in only one of its texts, such as one still being translated,
          // has no pair to compare.
          if (!said || !translated) continue;
          assert.equal(translated, said);
          read.add(said);
        }
      }
    }
    for (let sentence = 1; sentence <= 5; sentence++) {
      await rig.speak();
      await watch(900);
    }
    // Long enough for the translations still under way after the fifth sentence to arrive.
    await watch(12_000);
    // A set keeps the order of insertion, so this demands that all five pairs were seen and that
    // they first appeared in the order of speaking.
    assert.deepEqual([...read], [1, 2, 3, 4, 5]);
    const { source, translation } = captions().at(-1)!;
    assert.deepEqual([source, translation], [sourceOf(5), translationOf(5)]);
    await rig.stop();
  });

test('the comments are the newest fifty of the chat, the oldest first, and a Chinese one has no translation', () => {
  // Sixty entries, aged 0 to 59, of which the newest is a gift. The 59 chats are cut to ages 1 to
  // 50 and then reversed, so "50" comes first and "1" last. If the cut came before the filter, the
  // gift would use up a place and the list would begin with "49".
  const newestFirst = Array.from({ length: 60 }, (_, age) => ({
    id: `${age}`,
    kind: age === 0 ? 'gift' : 'chat',
    nickname: 'Ann',
    originalText: age === 2 ? '多少钱？' : 'How much?',
    translatedText: '多少钱？',
    translationError: '',
  }));
  const comments = describeComments(newestFirst);
  assert.equal(comments[0]?.id, '50');
  // Strict equality also proves that an empty `translationError` is left out of the comment, not
  // passed on as an empty text.
  assert.deepEqual(comments.at(-1), { id: '1', author: 'Ann', source: 'How much?', translation: '多少钱？' });
  assert.deepEqual(comments.at(-2), { id: '2', author: 'Ann', source: '多少钱？', translation: '' });
});

/**
 * The entry with the empty id must never be offered; an empty saved id stands for "default"
 * instead. The default is a virtual device here, so `systemDefaultVirtual` is true in every case
 * below, whatever was saved.
 */
const OUTPUTS = [
  { id: '', label: '系统默认输出' },
  { id: 'default', label: 'Default - CABLE Input' },
  { id: 'communications', label: '通讯 - 耳机' },
  { id: 'speakers', label: '扬声器' },
];
// "communications" is listed only while it is the saved one. An unplugged device keeps its id, so
// that the choice is not lost, but reads as not found and is absent from the choices.
for (const [savedId, id, label, choices] of [
  ['', 'default', '跟随系统（CABLE Input）', '跟随系统（CABLE Input） · 直播软件|扬声器 · 本机播放'],
  ['communications', 'communications', '耳机', '跟随系统（CABLE Input） · 直播软件|耳机 · 本机播放|扬声器 · 本机播放'],
  ['unplugged', 'unplugged', '上次的设备（没找到）', '跟随系统（CABLE Input） · 直播软件|扬声器 · 本机播放'],
] as const)
  test(`the saved output "${savedId}" reads ${label}`, () => {
    // The last argument is the fallback label for when no devices are listed. It must not show up
    // in any of these results.
    const output = describeOutput(OUTPUTS, savedId, '系统默认输出');
    assert.deepEqual(
      { ...output, choices: output.choices.map((choice) => choice.label).join('|') },
      {
        id,
        label,
        choices,
        isVirtual: savedId === '',
        systemDefaultVirtual: true,
        playsOnSystemDefault: savedId === '',
      },
    );
  });

const connection = (id: string, provider: ProviderId, configured = true) =>
  ({ id, name: `账号${id}`, provider, credentialStatus: { configured } }) as ApiConnectionView;

/**
 * `credentials` has a configured key throughout, yet it counts only in the case without
 * connections.
 */
const OWN_KEYS: ServiceChoiceFacts = {
  settings: { apiSource: 'byok', connectionMode: 'direct', provider: 'qwen' },
  signedIn: true,
  connections: [connection('1', 'qwen')],
  resolved: null,
  credentials: { qwen: { configured: true } } as ServiceChoiceFacts['credentials'],
};
/**
 * Expected in every own-key case that has connections, because none of them is to this provider.
 */
const NO_VOLCENGINE = 'missing:volcengine 豆包（待配置） off';

/**
 * Behind a proxy or signed out, the entry is off but its label lacks 待配置: the key is there, it
 * just cannot be chosen now. Without connections, the order is that of the listed providers, not
 * that of the configured ones.
 */
const serviceCases: [string, Partial<ServiceChoiceFacts>, string[]][] = [
  ['the platform', { settings: { ...OWN_KEYS.settings, apiSource: 'platform' } }, ['platform 平台翻译服务 on']],
  ['one connection', {}, ['1 千问 on', NO_VOLCENGINE]],
  [
    'two connections of one provider',
    { connections: [connection('1', 'qwen'), connection('2', 'qwen', false)] },
    ['1 千问 · 账号1 on', '2 千问 · 账号2（待配置） off', NO_VOLCENGINE],
  ],
  ['no connection', { connections: [] }, ['legacy:volcengine 豆包（待配置） off', 'legacy:qwen 千问 on']],
  ['a proxy', { settings: { ...OWN_KEYS.settings, connectionMode: 'proxy' } }, ['1 千问 off', NO_VOLCENGINE]],
  ['nobody signed in', { signedIn: false }, ['1 千问 off', NO_VOLCENGINE]],
];
for (const [what, difference, expected] of serviceCases)
  test(`the services to choose from with ${what}`, () => {
    const { choices } = describeServiceChoices({ ...OWN_KEYS, ...difference });
    assert.deepEqual(
      choices.map(({ id, label, disabled }) => `${id} ${label} ${disabled ? 'off' : 'on'}`),
      expected,
    );
  });

test('own keys that nobody has entered are not called configured, and the way back is named', () => {
  const hint = (credentials: ServiceChoiceFacts['credentials']) =>
    describeServiceChoices({ ...OWN_KEYS, connections: [], credentials }).hint;
  assert.match(hint(OWN_KEYS.credentials), /^使用已配置的自备接口/);
  // With no key at all, each choice is disabled, and the hint has to name the platform as the way
  // out.
  assert.match(hint({}), /改回“平台服务”/);
});

/**
 * Leads a fresh state through the steps of a start in their order, until the sale runs with these
 * settings. The casts stand in for records that these tests do not read; a test that needs a
 * session attaches its own afterwards.
 */
function sellingWith(settings: Partial<Settings>) {
  const state = createRendererState();
  const { live } = state;
  live.beginStart();
  live.acceptStart({ historyAvailable: true } as never, settings as Settings, live.apiConnectionPlan);
  live.goLive({} as LiveMemoryContext, { epochMs: 0, monotonicMs: 0 });
  return state;
}

test('on a full disk, the seller still reads why a start has failed and which sentence was lost', () => {
  const state = createRendererState();
  const { live, lastSession } = state;
  const reader = { outputs: () => [] } as unknown as WorkbenchReader;
  const told = (notice: Notice, tone: MessageTone = 'error') => readNotice(state, { notice, tone }, reader);
  const failure = SESSION_REFUSALS.keyRefusedAtStart;
  const onRecord = '本场翻译记录未能完整保存，请检查本机存储空间。';

  // Only begun, not yet live: in this state an error counts as a failed start and goes before the
  // notice on the record.
  live.beginStart();
  lastSession.setHistorySaveNotice(onRecord);
  // A message with a normal tone is no news, so the notice on the record is what remains.
  assert.equal(told(failureNotice(''), 'normal'), onRecord);
  assert.equal(told(failureNotice(failure)), failure);
  live.goLive({} as LiveMemoryContext, { epochMs: 0, monotonicMs: 0 });
  // In a running sale the record comes first, except before a notice that tells of a moment, such
  // as a refused sentence. The diagnostics notice is not of that kind and stays behind.
  assert.equal(told(LIVE_NOTICES.sentenceRefused), LIVE_NOTICES.sentenceRefused.running);
  assert.equal(told(LIVE_NOTICES.diagnosticsNotSaved), onRecord);
});

test('while the service is away, only a seller who has another one is sent to it', () => {
  const { onlyServiceAway } = LIVE_NOTICES;
  const { serviceAway } = LIVE_FAULTS;
  const configured = OWN_KEYS.credentials!;
  // The second row has a saved key beside the platform, the third already sells with an own key
  // and needs no saved status to prove it. Only the first has nowhere else to go.
  for (const [apiSource, credentials, notice] of [
    ['platform', {}, onlyServiceAway],
    ['platform', configured, serviceAway],
    ['byok', {}, serviceAway],
  ] as const) {
    const state = sellingWith({ apiSource });
    state.live.attachSession({ standingFault: 'serviceAway' } as never);
    state.service.mergeCredentialStatuses(credentials);
    assert.equal(readStandingWarning(state, true), notice.running);
  }
});

test('each notice is told in the words of the moment: in the sale, in a pause, and while it ends', () => {
  const reader = { outputs: () => [] } as unknown as WorkbenchReader;
  // With an own key, "serviceAway" is told in its own words; on the platform alone,
  // `onlyServiceAway` would take its place and the comparison would fail.
  const state = sellingWith({ outputMode: 'voice', apiSource: 'byok' });
  const { live } = state;
  const told = (notice: Notice) => {
    // Finds out by identity whether the notice is a lasting fault. Those are read from the
    // session, the others arrive as a message, so each is tested on the road by which it reaches
    // the seller.
    const [standingFault] = Object.entries(LIVE_FAULTS).find(([, fault]) => fault === notice) ?? [null];
    live.attachSession({ standingFault } as never);
    return standingFault ? readStandingWarning(state, true) : readNotice(state, { notice, tone: 'error' }, reader);
  };
  const notices = Object.values({ ...LIVE_FAULTS, ...LIVE_NOTICES });
  for (const notice of notices) assert.equal(told(notice), notice.running);
  live.setInputHeld(true);
  for (const notice of notices) assert.equal(told(notice), notice.paused);
  // The promise never settles, which keeps the gate stopping for the rest of the test. The input
  // is still held, so this also proves that the words for the end win over those for a pause.
  void live.sessionStopGate.stop(() => new Promise(() => {}));
  for (const notice of notices) assert.equal(told(notice), notice.ending);
});

test('in a pause nothing goes on by itself, and neither then nor at an end are words asked for that nobody translates', () => {
  for (const [name, { paused, ending }] of Object.entries({ ...LIVE_FAULTS, ...LIVE_NOTICES })) {
    // A paused text may say that something stops by itself, but not that anything else happens by
    // itself or that translation continues. The name is passed along so that a failure tells which
    // notice is meant.
    assert.doesNotMatch(paused, /会自动(?!停止)|翻译仍在继续/, name);
    // Speech is made up for only under a condition, so a paused text that promises it must name
    // the two minutes.
    if (/补上/.test(paused)) assert.match(paused, /暂停后两分钟内恢复，会补上之前说的话/, name);
    if (/再说一遍/.test(paused)) assert.match(paused, /点“继续翻译”后再说一遍/, name);
    if (/再说一遍/.test(ending)) assert.match(ending, /重新开始翻译后再说一遍/, name);
  }
});

test('no fault that leaves the viewers something hides one that leaves them nothing', () => {
  const left = Object.values(LIVE_FAULTS).map(({ viewersGet }) => viewersGet);
  // The faults that leave viewers nothing must form one block at the front. For nothing, nothing,
  // other the last "nothing" is at 1 and the first other at 2, which fits; for nothing, other,
  // nothing it would be 2 against 0.
  assert.equal(left.lastIndexOf('nothing'), left.findIndex((viewersGet) => viewersGet !== 'nothing') - 1);
});

test('what reaches nobody without the subtitle window is told as such, and the most urgent first', () => {
  // Every case also has lost speech, the least urgent here, so it shows only where nothing else
  // applies. A stopped voice with closed subtitles leads to the subtitle window, a lost microphone
  // does not, since subtitles would have nothing to show either. In "original" mode closed
  // subtitles are no fault.
  const cases = [
    [{ outputMode: 'voice' }, 'outputLost', LIVE_NOTICES.outputLostUnseen],
    [{ outputMode: 'voice' }, 'voiceStopped', LIVE_NOTICES.subtitlesClosed],
    [{ outputMode: 'voice' }, 'microphoneLost', LIVE_FAULTS.microphoneLost],
    [{ outputMode: 'voice' }, null, LIVE_NOTICES.speechLost],
    [{ outputMode: 'subtitles' }, null, LIVE_NOTICES.subtitlesClosed],
    [{ outputMode: 'original' }, 'outputLost', LIVE_FAULTS.outputLost],
  ] as const;
  for (const [settings, standingFault, notice] of cases) {
    const state = sellingWith(settings);
    // No recovery state is needed in this stub, because it is read only while offline. The tests
    // with an unreachable server below have to supply one.
    state.live.attachSession({ standingFault, hasLostSpeech: true } as never);
    assert.equal(readStandingWarning(state, false), notice.running);
  }
});

test('a lost network is told before a lost voice, but not before what also lasts without it', () => {
  const state = sellingWith({ outputMode: 'voice' });
  state.keepMembership({ ...signedIn(), serverReachable: false });
  // Only the stopped voice gives way to the outage. A lost microphone or output would still be
  // there once the network is back, so it is told first.
  for (const [standingFault, notice] of [
    ['voiceStopped', LIVE_NOTICES.outage],
    ['microphoneLost', LIVE_FAULTS.microphoneLost],
    ['outputLost', LIVE_FAULTS.outputLost],
  ] as const) {
    state.live.attachSession({ standingFault, translationRecoveryState: { reconnecting: true } } as never);
    assert.equal(readStandingWarning(state, true), notice.running);
  }
});

test('whoever has ended the sale in an outage is not told to end it, but how to end it at once', () => {
  const state = sellingWith({ outputMode: 'voice', apiSource: 'byok' });
  const { live } = state;
  state.keepMembership({ ...signedIn(), serverReachable: false });
  live.attachSession({ standingFault: null, translationRecoveryState: { reconnecting: true } } as never);
  // The first reading proves that the outage is the warning shown, so that the match after the
  // stop is made on the ending words of the same notice.
  assert.equal(readStandingWarning(state, true), LIVE_NOTICES.outage.running);
  void live.sessionStopGate.stop(() => new Promise(() => {}));
  assert.match(readStandingWarning(state, true), /立即结束/);
});

test('a sale that will end is announced, although the membership service answers', () => {
  const state = createRendererState();
  state.live.beginStart();
  state.live.goLive({} as LiveMemoryContext, { epochMs: 0, monotonicMs: 0 });
  // Only whether a grace period is set matters, not the time in it. Setting it to null must take
  // the warning away again, although the sale still runs.
  for (const [offlineGraceUntil, warning] of [
    ['2026-11-01T12:30:00.000Z', LIVE_NOTICES.membershipOffline.running],
    [null, ''],
  ] as const) {
    state.keepMembership({ ...signedIn(), offlineGraceUntil });
    assert.equal(readStandingWarning(state, true), warning);
  }
});
