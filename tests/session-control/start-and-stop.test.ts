// A session from start to stop on both roads, and every reason for which a start is refused.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { REPORT_PATIENCE_MS } from '../../desktop/src/membership/platform-route/client.ts';
import type { SessionControlPorts } from '../../desktop/src/session-control/ports.ts';
import type { RuntimeStartMetadata } from '../../desktop/src/shared/session-control/start-and-stop.ts';
import { asRecord, recordOf } from '../../desktop/src/shared/values.ts';
import { GENERIC_FAILURE_MESSAGE } from '../../desktop/ui/messages/known-messages.ts';
import { userMessage } from '../../desktop/ui/messages/user-message.ts';
import { TOKEN_PREFIX } from '../../stand-ins/membership/state.ts';
import { END_ROUTE, GRANT_ROUTE, ROADS, sessionHost, type Road } from './session-host.ts';

/**
 * A byok start takes this tuning over with revision 3, a platform start or one with original
 * output does not, and a blind test is refused because of it.
 */
const TUNING = { revision: 3, qwen_silence_duration_ms: 600, qwen_speech_segmentation: 'clause' };
/**
 * Makes a function that throws at once, in contrast to `rejected` further down, which returns a
 * rejected promise; session control has to survive both.
 */
const fail = (message: string) => () => {
  throw new Error(message);
};

for (const road of ROADS)
  test(`a ${road} session begins and ends once, and logs its records in order`, async (t) => {
    const run = await sessionHost(t, road);
    const { ask, service, pushed } = run;
    const onPlatform = road === 'platform';
    service.state.translationTuning = TUNING;

    const started = await run.start();
    assert.partialDeepStrictEqual(started, { provider: 'qwen', outputMode: 'voice', aiOpeningText: null });
    assert.equal(started.translationTuning?.revision, onPlatform ? undefined : 3);
    assert.equal(started.hosted?.state, onPlatform ? 'ACTIVE' : undefined);
    assert.equal(run.isPowerBlocked(), true);
    assert.equal(run.openTasks().length, 1);
    assert.equal((await ask('getSessionMetrics'))?.externalCallPlan?.speechProvider, 'qwen');
    const segment = { sessionId: started.id, sessionMemory: {} };
    assert.deepEqual(await ask('freezeBlindTestSegment', segment), { enabled: false });

    // Both stops are sent together. The second joins the first and gets the same result, so its
    // own reason is dropped; `null` counts as `user`.
    const [stopped, joined] = await Promise.all([ask('stopRuntime', null), ask('stopRuntime', 'window_closed')]);
    assert.deepEqual(joined, stopped);
    assert.partialDeepStrictEqual(stopped, {
      id: started.id,
      reason: 'user',
      hostedStopState: onPlatform ? 'CLOSED' : null,
    });
    run.assertNothingLeft();
    assert.equal(await ask('stopRuntime'), null);

    const records = await run.records();
    assert.deepEqual(
      records.map(({ type }) => type.replace('runtime.', '')),
      ['started', 'external_call_plan', 'translation_tuning_snapshot', 'stop_joined', 'stopped'],
    );
    assert.equal(asRecord(records.at(-1)!.detail).membershipServerConfirmed, !onPlatform);
    // Three stops were sent by now, but the service has seen one grant and one end.
    assert.deepEqual(
      service.state.requests.filter((route) => route.includes('-sessions')),
      [GRANT_ROUTE[road], END_ROUTE[road]],
    );
    assert.equal(pushed('onHostedEvent').at(-1)?.code, onPlatform ? 'HOSTED_STOPPED' : undefined);
    assert.equal((await ask('getSessionMetrics', 'recent'))?.evidenceBoundary.collectorState, 'completed');
    assert.equal(JSON.stringify([started, stopped, run.log()]).includes(TOKEN_PREFIX), false);
  });

const QUOTE_MISFIT = '平台报价与本场配置不一致，请重新确认计费';
const NO_OPENING = '当前语言的开场语音提示尚未开放，请选择已支持的语言。';
/**
 * Each entry differs from a good request in the fields given. Some break two rules, and the
 * message then shows which check comes first: a rehearsal before a changed source, the opening's
 * language before the proxy address. `constructor` is a name that ordinary objects inherit, so the
 * language lookup must count own entries only. On the platform road each start confirms a quote
 * for the standard request, from which the difference then departs.
 */
const refusedRequests: Record<Road, [RuntimeStartMetadata, string | RegExp][]> = {
  byok: [
    [{ rehearsal: true, apiSource: 'platform' }, '试讲功能已下线，请使用正常翻译。'],
    [{ apiSource: 'platform' }, '服务来源已变化，请重新开始'],
    [{ provider: 'volcengine', targetLanguage: 'it', proxyBaseUrl: 'no address' }, NO_OPENING],
    [{ provider: 'volcengine', targetLanguage: 'constructor' }, NO_OPENING],
    [{ outputMode: 'original', proxyBaseUrl: 'http://example.com' }, /^正式代理必须使用 HTTPS/],
    [{ connectionMode: 'proxy' }, '外部代理模式必须先填写安全代理地址'],
    [{ connectionMode: 'proxy', proxyBaseUrl: 'https://example.com' }, /已阻止语音会话启动$/],
    [{ targetLanguage: 'xx' }, '该目标语言只支持真实字幕输出，不能启动译音'],
    [{ provider: 'volcengine', voiceProvider: 'qwen', targetLanguage: 'id' }, /^千问备用当前没有该目标语言/],
  ],
  platform: [
    [{ hostedQuoteId: 'another' }, QUOTE_MISFIT],
    [{ provider: 'volcengine' }, QUOTE_MISFIT],
    [{ targetLanguage: 'ja' }, QUOTE_MISFIT],
    [{ sourceLanguage: 'en' }, QUOTE_MISFIT],
    [{ outputMode: 'subtitles' }, QUOTE_MISFIT],
    [{ fallbackUsed: true }, QUOTE_MISFIT],
  ],
};
for (const road of ROADS)
  test(`a ${road} start that cannot work is refused before anything is asked for`, async (t) => {
    const run = await sessionHost(t, road);
    // The starts run one after another on the same host, so a refusal that left something behind
    // could disturb the next one.
    for (const [difference, message] of refusedRequests[road])
      await assert.rejects(run.start(difference), { message }, JSON.stringify(difference));
    assert.equal(run.service.state.requests.includes(GRANT_ROUTE[road]), false);
    run.assertNothingLeft();
  });

test('a quote is void after a stop, a changed speech rate or its two minutes', async (t) => {
  const { ask, request, services, withPorts } = await sessionHost(t, 'platform');
  const beforeStop = await request();
  await ask('stopRuntime');
  await assert.rejects(ask('startRuntime', beforeStop), { message: '直连启动缺少有效确认，请重新开始' });
  const beforeChange = await request();
  await ask('saveSettings', { ...services.settings.current(), speechRate: 1.4 });
  await assert.rejects(ask('startRuntime', beforeChange), { message: QUOTE_MISFIT });
  // Only the clock of session control is moved. The quote is confirmed at the present time and
  // looks 121 seconds old to the start, one second more than its two minutes.
  const later = withPorts(() => ({ now: () => Date.now() + 121_000 }));
  await assert.rejects(later.start(await request()), { message: QUOTE_MISFIT });
});

test('a grant on other terms than the quote is given back unused', async (t) => {
  const run = await sessionHost(t, 'platform');
  const request = await run.request();
  // The quote was confirmed on the former terms. The balance lets the service grant the session
  // from the wallet, so the refusal comes from the host, which compares the grant with the quote.
  run.service.state.platform.fundingSource = 'WALLET';
  run.service.state.accounts[0]!.walletMicro = 1_000_000;
  await assert.rejects(run.ask('startRuntime', request), { message: '直连服务配置已变化，请重新开始' });
  // The granted session is closed by its first report, which is also the final one, and the quote
  // is spent.
  assert.partialDeepStrictEqual(run.service.state.platformSessions, [{ reports: [{ sequence: 1, final: true }] }]);
  assert.equal(run.services.platformSessions.confirmedHostedQuote(), null);
  run.assertNothingLeft();
});

for (const quoted of ['COMPANY_BETA', 'WALLET'])
  test(`a free session fits a quote that names ${quoted}`, async (t) => {
    const run = await sessionHost(t, 'platform');
    run.service.state.platform.fundingSource = quoted;
    const request = await run.request();
    // Here too the terms change between quote and grant, but to a source that is free for the
    // seller, so the start goes ahead.
    run.service.state.platform.fundingSource = 'COMPANY_TEST';
    await run.ask('startRuntime', request);
    assert.equal(run.openTasks().length, 1);
  });

for (const [again, fault] of [
  ['is taken', undefined],
  ['fails again', { code: 'INTERNAL', status: 500 }],
] as const)
  test(`a start repeats the platform's unconfirmed stop, and begins when that ${again}`, async (t) => {
    const run = await sessionHost(t, 'platform');
    const { next } = run.service.state;
    await run.start();
    // An entry serves one request. This one spoils the stop itself; the second, if there is a
    // fault, spoils the repeat that the next start sends.
    next[END_ROUTE.platform] = { code: 'INTERNAL', status: 500 };
    assert.equal((await run.ask('stopRuntime'))?.hostedStopState, 'RECONCILING');
    if (fault) next[END_ROUTE.platform] = fault;
    run.clock.tick(REPORT_PATIENCE_MS);
    await run.start();
    assert.equal(run.openTasks().length, 1);
  });

test('a start is refused while the service has not answered the platform stop before it', async (t) => {
  const run = await sessionHost(t, 'platform');
  const { next } = run.service.state;
  await run.start();
  // Two entries are needed in this test: the first loses the answer to the stop, the second the
  // answer to the repeat that the next start sends. With no entry left, the last start gets its
  // answer and begins.
  next[END_ROUTE.platform] = { lostUntil: Promise.resolve() };
  await run.ask('stopRuntime');
  next[END_ROUTE.platform] = { lostUntil: Promise.resolve() };
  await assert.rejects(run.start(), { message: '上一场平台结算尚未确认，请先刷新结算状态' });
  await run.start();
});

test('original output on the platform source takes a lease, and needs no tuning or history', async (t) => {
  const { ask, service } = await sessionHost(t, 'platform');
  service.state.translationTuning = TUNING;
  // Sent without `request()`, so no quote is confirmed. Nothing is translated, so a lease is
  // enough, and the tuning set above is not taken over.
  const started = await ask('startRuntime', { apiSource: 'platform', provider: 'qwen', outputMode: 'original' });
  assert.partialDeepStrictEqual(started, { provider: 'none', historyAvailable: true, translationTuning: null });
  assert.equal(service.state.leases.length, 1);
});

test('a separate voice opens with the AI notice unless the seller has switched it off', async (t) => {
  const { ask, start } = await sessionHost(t, 'byok');
  const request = { provider: 'volcengine', targetLanguage: 'pt' } as const;
  assert.equal((await start(request)).aiOpeningText, 'A seguir, interpretação simultânea por IA.');
  await ask('stopRuntime');
  const { text_version } = await ask('getSeparateConsents');
  await ask('setSeparateConsent', { consent_type: 'explicit_label_off', granted: true, text_version });
  assert.equal((await start(request)).aiOpeningText, null);
});

test('the page must name the saved connections that the host has selected', async (t) => {
  const { ask, start } = await sessionHost(t, 'byok');
  const saved = await ask('saveApiConnection', { name: '豆包', protocolKind: 'seed-liveinterpret-2.0-ast-v4' });
  // The new connection is the last in the list. It is selected before it has a key, and so the
  // first start below fails even though its ids fit.
  const { id } = saved.connections.at(-1)!;
  await ask('selectApiConnections', { unifiedConnectionId: id });
  const fitting = {
    provider: 'volcengine',
    voiceProvider: 'volcengine',
    apiConnectionId: id,
    voiceApiConnectionId: id,
  } as const;
  await assert.rejects(start(fitting));
  await ask('saveApiConnectionCredentials', {
    connectionId: id,
    credentials: { apiKey: 'stand-in-key-of-a-connection' },
  });
  // With the key saved, each start names the connections differently: none, a wrong one for
  // translation, a wrong one for the voice, and at last both right. The two ids are checked
  // separately, each with its own message.
  await assert.rejects(start(), { message: '所选 API 连接与运行协议不一致' });
  await assert.rejects(start({ ...fitting, apiConnectionId: 'old' }), /页面提交的翻译连接/);
  await assert.rejects(start({ ...fitting, voiceApiConnectionId: 'old' }), /页面提交的发声连接/);
  assert.equal((await start(fitting)).provider, 'volcengine');
});

test("the window's lookup tells the seller why a start was refused", async (t) => {
  const { start } = await sessionHost(t, 'byok');
  const differences: RuntimeStartMetadata[] = [
    { apiSource: 'platform' },
    { targetLanguage: 'xx' },
    { provider: 'volcengine', targetLanguage: 'it' },
    { provider: 'volcengine', voiceProvider: 'qwen', targetLanguage: 'id' },
    { connectionMode: 'proxy', proxyBaseUrl: 'https://example.com' },
  ];
  for (const difference of differences) {
    // `assert.fail` throws inside the first handler of this `then`, and the second handler does
    // not catch that. A start that wrongly succeeds therefore ends the test instead of passing as
    // a message.
    const shown = await start(difference).then(() => assert.fail('It started.'), userMessage);
    // The shell looks the message line's text up a second time.
    assert.notEqual(userMessage(shown), GENERIC_FAILURE_MESSAGE, JSON.stringify(difference));
  }
});

test('other work refuses a start in a fixed order, and a waiting import is dropped on the way', async (t) => {
  const { request, withPorts } = await sessionHost(t, 'byok');
  const inTheWay = ['商品资料处理', '商品资料识别', '本场记忆设置', '记忆库刚刚因损坏'];
  // Work number `index` is busy until its text has been taken off the list. With four texts left,
  // 0, 1 and 2 are all busy; with three left, 0 is free, since 3 is less than 4, while 1 and 2 are
  // still busy. The recovery notice, last in the list, stays throughout.
  const busy = (index: number) => () => inTheWay.length >= 4 - index;
  const dropPendingImport = t.mock.fn();
  const { start } = withPorts(({ memory, products }) => ({
    memory: {
      ...memory,
      materialsBusy: busy(0),
      contextControlBusy: busy(2),
      getRecoveryStatus: () => ({ requiresAcknowledgement: true, acknowledged: false }),
    },
    products: { ...products, importBusy: busy(1), dropPendingImport },
  }));
  // The numbers count the drops so far. The import is dropped after the checks on materials and on
  // a running import, but before the one on the context control, so the first two refusals drop
  // nothing and the next two drop once each.
  for (const drops of [0, 0, 1, 2]) {
    await assert.rejects(start(await request()), new RegExp(inTheWay[0]!));
    assert.equal(dropPendingImport.mock.callCount(), drops);
    inTheWay.shift();
  }
  // The memory library still asks for its acknowledgement here, but a start with subtitles is not
  // held up by that.
  assert.equal((await start(await request({ outputMode: 'subtitles' }))).outputMode, 'subtitles');
});

/**
 * Without a reason all the watched services are ended, in this order. A failover stop ends only
 * the history, and leaves memory, public chat, product and lease as they are.
 */
const stops: [reason: string | null, calls: string[]][] = [
  [
    null,
    [
      'stopContextMemory disabled',
      'stop runtime_stopped',
      'reset',
      'clearCurrentProduct',
      'endTranslation runtime_stopped',
      'endHistory user',
      'endSession',
    ],
  ],
  ['provider_failover_primary_stop', ['endHistory provider_failover_primary_stop']],
];
for (const [reason, expected] of stops)
  test(`a stop for the reason ${reason} ends its services in order`, async (t) => {
    const run = await sessionHost(t, 'byok');
    const calls: string[] = [];
    /** Notes each call's name with its last argument, if that is a word. */
    const watched = <Port extends object>(port: Port, ...names: (keyof Port & string)[]): Port => ({
      ...port,
      ...recordOf(names, (name) => (...values: unknown[]) => {
        // Lower-case letters and underscores make a word, so `runtime_stopped` is noted, while
        // objects and ids with digits or hyphens are left out. The real function still runs
        // afterwards, with the port as `this`.
        const last = values.at(-1);
        calls.push(typeof last === 'string' && /^[a-z_]+$/.test(last) ? `${name} ${last}` : name);
        return Reflect.apply(port[name] as () => unknown, port, values);
      }),
    });
    const { start, stop } = run.withPorts((real) => ({
      memory: watched(real.memory, 'stopContextMemory', 'endHistory', 'endSession'),
      publicChat: watched(real.publicChat, 'stop'),
      business: watched(real.business, 'reset'),
      products: watched(real.products, 'clearCurrentProduct'),
      membership: watched(real.membership, 'endTranslation'),
    }));
    await start(await run.request());
    // The start may call some of these services itself, and only the calls of the stop are to be
    // compared.
    calls.length = 0;
    await stop(reason);
    assert.deepEqual(calls, expected);
  });

test('a sale goes on and ends without memory, live context, public chat and history', async (t) => {
  const run = await sessionHost(t, 'byok');
  const { ask, services, pushed } = run;
  const { text_version } = await ask('getSeparateConsents');
  const consent = (granted: boolean) =>
    ask('setSeparateConsent', { consent_type: 'vodivezi_channel', granted, text_version });
  const rejected = () => Promise.reject(new Error('坏了'));
  const { start, stop } = run.withPorts(({ memory, publicChat, settings }) => ({
    settings: {
      ...settings,
      current: () => ({
        ...services.settings.current(),
        publicChat: { ...settings.current().publicChat, enabled: true },
      }),
    },
    publicChat: { ...publicChat, start: rejected },
    memory: {
      ...memory,
      beginSession: fail('坏了'),
      endSession: fail('坏了'),
      syncLiveContextProductSources: fail('坏了'),
      activateContextMemory: rejected,
      beginHistory: rejected,
      endHistory: rejected,
    },
  }));
  // Public chat needs a consent of its own, and a start without it is refused. That refusal
  // accounts for `runtime.start_failed` in the list below.
  await assert.rejects(start(await run.request()), /单独同意/);
  await consent(true);
  assert.equal((await start(await run.request())).historyAvailable, false);
  await stop('user');
  run.assertNothingLeft();
  // Sorted, because the order is not part of the rule. Beginning and ending the history both fail,
  // which gives two records, but the page is warned once.
  assert.deepEqual((await run.records(/fallback|failed|unavailable/)).map(({ type }) => type).sort(), [
    'memory.context_activation_failed',
    'memory.working_session_clear_failed',
    'memory.working_session_fallback',
    'public_chat.start_failed',
    'runtime.start_failed',
    'translation_history.save_unavailable',
    'translation_history.save_unavailable',
  ]);
  assert.partialDeepStrictEqual(pushed('onPublicChatEvent'), [{ kind: 'startup-error', detail: { error: '坏了' } }]);
  assert.equal(pushed('onTranslationHistoryWarning').length, 1);
});

test('a blind test takes only a translated, untuned session that declares its segment', async (t) => {
  const run = await sessionHost(t, 'byok');
  const blindTest = {
    requireStartupIdentity: t.mock.fn(),
    beginSession: t.mock.fn<NonNullable<SessionControlPorts['blindTest']>['beginSession']>(),
    checkAfterRun: async () => ({ postRunBindingVerified: false, currentSegmentBlindSampleMayHaveBeenObserved: true }),
    forgetSession: t.mock.fn(),
  };
  const { start, stop } = run.withPorts(() => ({ blindTest }));
  // The two statements that a blind test asks the page for. The accepted case is a real provider
  // call seen beforehand and no sample observed in an earlier segment.
  const declared = { preflightProviderCallObserved: true, priorSegmentBlindSampleMayHaveBeenObserved: false };
  run.service.state.translationTuning = TUNING;
  // Each request fails one check. The last is fully declared and is refused only for the tuning
  // set above. By then a lease has been taken, so it must be given back as `runtime_start_failed`.
  const refusals: [RuntimeStartMetadata, RegExp][] = [
    [{ ...declared, outputMode: 'original' }, /必须启用真实翻译/],
    [{}, /缺少开麦前真实调用/],
    [{ ...declared, priorSegmentBlindSampleMayHaveBeenObserved: true }, /新段边界/],
    [declared, /后台测试调参/],
  ];
  for (const [difference, message] of refusals) await assert.rejects(start(await run.request(difference)), message);
  assert.partialDeepStrictEqual(run.service.state.leases, [{ active: false, endReason: 'runtime_start_failed' }]);

  run.service.state.translationTuning = null;
  const { id } = await start(await run.request(declared));
  await stop('user');
  assert.partialDeepStrictEqual(blindTest.beginSession.mock.calls[0]?.arguments, [
    id,
    { ...declared, settingsSnapshot: { provider: 'qwen' } },
  ]);
  // The stop must forget the same id that was begun.
  assert.deepEqual(blindTest.forgetSession.mock.calls[0]?.arguments, [id]);
  assert.partialDeepStrictEqual(await run.records(/^blind_test/), [{ detail: { postRunBindingVerified: false } }]);
});
