/*
 * Takes a quote for the platform route through its dialog and then checks when it holds, when it
 * is void and when it is refused. Each test gets its own route from platformRoute, arranges
 * settings, account or dialog answer, and calls confirmPlatformQuote. The sessions keep an agreed
 * quote, which confirmedHostedQuote reads back, or null when there is none. Refusals have to come
 * before the dialog, so they are checked against its list of questions and the log.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { OTHER_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import { platformRoute, ROUTE, type PlatformRoute } from './platform-route.ts';

test('a confirmed quote holds the settings for two minutes, until a stop or a sign-out voids it', async (t) => {
  const { sessions, settings, dialogs, client } = await platformRoute(t);
  Object.assign(settings, { outputMode: 'voice', targetLanguage: 'ja', speechRate: 1.2 });
  const quote = await sessions.confirmPlatformQuote(ROUTE);
  assert.equal(dialogs.questions[0]!.message, '公测期间免费使用');
  assert.partialDeepStrictEqual(quote, {
    configuration: { target_language: 'ja', output_mode: 'audio', voice: 'provider-default', speech_rate: 1.2 },
    funding_source: 'COMPANY_BETA',
    expires_at: '2026-11-01T00:02:00.000Z',
  });

  // The sign-out comes last, because a signed-out member cannot confirm another quote.
  for (const voidIt of [async () => sessions.cancelPlatformStart(), client.logout]) {
    await sessions.confirmPlatformQuote(ROUTE);
    // A status refresh in between must leave the quote standing.
    await client.refreshStatus();
    assert.equal(sessions.confirmedHostedQuote()?.account, 'account-demo');
    const generation = sessions.hostedStartGeneration();
    await voidIt();
    assert.equal(sessions.confirmedHostedQuote(), null);
    assert.ok(sessions.hostedStartGeneration() > generation);
  }
});

test('a member who pays is told the beans, and may cancel', async (t) => {
  const { sessions, state, dialogs } = await platformRoute(t);
  state.platform.fundingSource = 'WALLET';
  dialogs.answer = ({ cancelButton }) => cancelButton;
  assert.deepEqual([await sessions.confirmPlatformQuote(ROUTE), sessions.confirmedHostedQuote()], [null, null]);
  assert.equal(dialogs.questions[0]!.message, '正常直播每分钟约 13 豆');
});

/**
 * The route id passed below is outdated in every row, so the last row needs no arrangement. The
 * first three show that settings and sign-in are checked before the route.
 */
const refusals: [string, (route: PlatformRoute) => unknown][] = [
  ['请先选择平台接口及翻译输出方式', ({ settings }) => (settings.apiSource = 'byok')],
  ['请先选择平台接口及翻译输出方式', ({ settings }) => (settings.outputMode = 'original')],
  ['请先登录会员账号', ({ client }) => client.logout()],
  ['直连线路已变化，请刷新服务列表', () => {}],
];
for (const [message, arrange] of refusals)
  test(`no dialog: ${message}`, async (t) => {
    const route = await platformRoute(t);
    await arrange(route);
    await assert.rejects(route.sessions.confirmPlatformQuote({ routeId: 'route-of-yesterday' }), { message });
    assert.deepEqual([route.dialogs.questions, route.logs.at(-1)?.[0]], [[], 'runtime.start_failed']);
  });

test('while the dialog is open there is no second one, and its answer is void for another account', async (t) => {
  const { sessions, dialogs, client } = await platformRoute(t);
  const answer = Promise.withResolvers<number>();
  dialogs.answer = () => answer.promise;
  const first = sessions.confirmPlatformQuote(ROUTE);
  await until(() => dialogs.questions.length);
  await assert.rejects(sessions.confirmPlatformQuote(ROUTE), { message: '请先完成当前操作或停止翻译' });
  await client.logout();
  await client.login(OTHER_LOGIN);
  // The answer agrees, but it belongs to the account that has since signed out.
  answer.resolve(1);
  await assert.rejects(first, { code: 'MEMBERSHIP_REQUEST_STALE' });
  assert.equal(sessions.confirmedHostedQuote(), null);
  // The stale answer has also released the dialog, so the new account can confirm.
  assert.ok(await sessions.confirmPlatformQuote(ROUTE));
});
