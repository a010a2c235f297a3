/*
 * Checks the pure functions behind the readiness card and the setup guide without a page. Each
 * table row names only its difference from a complete, passing base, and a loop merges the two and
 * registers one test per row. The card rows compare just the fields they list, while the
 * membership line and the list of failed steps must match in full. The expected texts are repeated
 * literally, so a changed wording in the views has to be changed here as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GENERIC_FAILURE_MESSAGE } from '../../messages/known-messages.ts';
import { signedIn, SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import { guideRatings, type GuideFacts } from './guide-ratings.ts';
import { membershipLine, readinessView, type ReadinessFacts, type ReadinessView } from './readiness-view.ts';

/**
 * The signed-in sample must be active and reachable, as the later row that expects 'passed' relies
 * on it. The variants below are copies that change one field each.
 */
const member = signedIn();
const offline = { ...member, serverReachable: false };
const expired = { ...member, membership: { ...member.membership!, status: 'EXPIRED' as const } };
/**
 * The base is a configured card with nothing wrong, so whatever a row expects to differ comes from
 * that row's own change.
 */
const facts: ReadinessFacts = {
  state: 'configured',
  detail: '',
  area: 'runtime',
  membership: member,
  membershipAllowsStart: true,
  liveMixEnabled: false,
};

/**
 * Each row holds the test's name, the changed facts and the expected part of the view. The rows
 * cover precedence (membership before chat), the fallback for an unknown state and the replacement
 * of given details.
 */
const cards: [string, Partial<ReadinessFacts>, Partial<ReadinessView>][] = [
  ['a configured card leads to the preflight', {}, { nextView: 'preflight', actionShown: false, area: undefined }],
  [
    'an incomplete chat keeps its area',
    { state: 'needs-setup', area: 'public-chat' },
    { area: 'public-chat', actionShown: true },
  ],
  [
    'the membership comes before the chat',
    { state: 'needs-setup', area: 'public-chat', membership: expired, membershipAllowsStart: false },
    { area: 'membership', detail: '会员已到期', action: '查看会员状态', memberButtonShown: false },
  ],
  [
    'a state that nobody knows reads as stopped',
    { state: 'paused' as ReadinessFacts['state'] },
    { title: '本场接口、译音和字幕已停止', nextView: 'preflight' },
  ],
  ['a passed check clears the area', { state: 'ready', area: 'public-chat' }, { area: 'runtime', nextView: 'anchor' }],
  [
    'a running card ignores a detail',
    { state: 'running', detail: '别的', liveMixEnabled: true },
    {
      detail: '当前只显示真实接口事件；TikTok 观众端待现场确认，发生异常可使用顶栏停止。',
      audioLine: ['running', '正在混合输出'],
    },
  ],
  [
    'a raw error never shows',
    { state: 'error', area: 'audio', detail: 'NotReadableError' },
    { detail: GENERIC_FAILURE_MESSAGE, action: '检查声音设备', audioLine: ['failed', '设备检查失败，见上方原因'] },
  ],
  [
    'an unreachable service offers to reconnect',
    { state: 'error', area: 'membership', membership: offline },
    { title: '会员服务连接中断', action: '重新连接', membershipLine: ['failed', '本次会员核验未通过，请重新检查'] },
  ],
];
// The default area has to be spread before the view: it gives the first row a key to compare when
// the view has none, and a view that sets an area overrides it.
for (const [name, difference, expected] of cards)
  test(name, () =>
    assert.partialDeepStrictEqual({ area: undefined, ...readinessView({ ...facts, ...difference }) }, expected),
  );

/**
 * The same unreachable text appears with two states: an active membership is 'pending', an expired
 * one 'failed'. The last row has a null reachability, which is unconfirmed and so neither passes
 * nor fails.
 */
const lines = [
  [null, 'failed', '会员服务不可用，请联系服务人员'],
  [SIGNED_OUT, 'pending', '未登录，请登录会员账号'],
  [offline, 'pending', '无法连接会员服务，等待重新检查'],
  [{ ...expired, serverReachable: false }, 'failed', '无法连接会员服务，等待重新检查'],
  [member, 'passed', '已登录，会员有效'],
  [{ ...member, serverReachable: null }, 'pending', '已登录，会员状态待联网确认'],
] as const;
for (const [snapshot, state, text] of lines)
  test(`the membership line is ${state}: ${text}`, () => assert.deepEqual(membershipLine(snapshot), [state, text]));

const settings = {
  apiSource: 'byok',
  connectionMode: 'direct',
  proxyBaseUrl: '',
  outputMode: 'voice',
  targetLanguage: 'en',
  voice: 'Cherry',
} as const;
/**
 * All steps pass here although the catalog is unavailable, because these settings use their own
 * API and a direct connection. Switching only the source to 'platform' makes the connection fail.
 */
const complete: GuideFacts = {
  settings,
  membership: member,
  membershipAllowsStart: true,
  catalogAvailable: false,
  serviceReady: true,
  microphoneCount: 2,
  probePassed: true,
};
/**
 * A row changes the facts, then the form, and lists the failing steps in the order guideRatings
 * returns them. Two failed required steps give 3/5, while a failed probe is listed but leaves 5/5.
 */
const guides: [Partial<GuideFacts>, Partial<GuideFacts['settings']>, failed: string[], progress: string][] = [
  [{}, {}, [], '5/5 必需'],
  [{ probePassed: false }, {}, ['probe'], '5/5 必需'],
  [{ membershipAllowsStart: false, microphoneCount: 0 }, {}, ['membership', 'device'], '3/5 必需'],
  [{ serviceReady: false }, { apiSource: 'platform' }, ['connection', 'credential'], '3/5 必需'],
  [{ serviceReady: false }, { connectionMode: 'proxy', proxyBaseUrl: 'https://proxy.example' }, [], '5/5 必需'],
  [{}, { voice: '' }, ['language'], '4/5 必需'],
  [{ serviceReady: false, probePassed: false }, { outputMode: 'original', voice: '' }, [], '5/5 必需'],
];
for (const [difference, form, failed, progress] of guides)
  test(`the guide rates ${JSON.stringify({ ...difference, ...form })}`, () => {
    // The settings come last and are rebuilt from their own base, so a row can change one form
    // field and keep the others.
    const rated = guideRatings({ ...complete, ...difference, settings: { ...settings, ...form } });
    // A passed step maps to an empty array, which flatMap drops, so only the names of failed steps
    // remain.
    assert.deepEqual(
      Object.entries(rated.steps).flatMap(([step, [passed]]) => (passed ? [] : step)),
      failed,
    );
    assert.equal(rated.progress, progress);
  });
