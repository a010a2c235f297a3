/*
 * Checks the start rule, the readiness card and the membership panel through three tables, in
 * which each row becomes a test of its own. Rows for starts and cards name just their difference
 * from the shared `ready` facts, which describe an account that may start. Panel rows hold a whole
 * snapshot instead. The functions under test get plain facts and return plain values, so no page
 * or host is set up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Membership, MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { signedIn, SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import { allowsStart } from './membership-rules.ts';
import { membershipView, startReadiness, type StartReadinessFacts } from './membership-view.ts';

/**
 * `change` alters fields inside the membership, while `rest` replaces fields of the snapshot
 * around it. As `rest` is spread last, `{ membership: null }` there wins over the merged
 * membership, which is how the rows for an unknown membership are built.
 */
const member = (change: Partial<Membership>, rest: Partial<MembershipSnapshot> = {}): MembershipSnapshot => ({
  ...signedIn(),
  membership: { ...signedIn().membership!, ...change },
  ...rest,
});

/**
 * With an empty difference these facts must give the `configured` card. A change here shifts the
 * meaning of the start and card rows together.
 */
const ready: StartReadinessFacts = {
  snapshot: signedIn(),
  agreementState: 'accepted',
  platformSource: true,
  outputMode: 'voice',
  shownProblem: null,
  serviceReady: true,
  provider: 'qwen',
};
/**
 * Changes the status alone. The row that lets this member start on the platform therefore relies
 * on signedIn() having `hostedAllowed` and `serverReachable` set to true.
 */
const expired = member({ status: 'EXPIRED' });

/**
 * The refused rows for an expired member each take away one condition of the allowed platform row:
 * the platform source, an output mode other than `original`, a reachable service or
 * `hostedAllowed`. A `serverReachable` of null refuses too, because allowsStart asks for exactly
 * true.
 */
const starts: [string, Partial<StartReadinessFacts>, boolean][] = [
  [
    'an active member with own keys, offline',
    { platformSource: false, snapshot: member({}, { serverReachable: false }) },
    true,
  ],
  ['unchecked agreements', { agreementState: 'pending' }, false],
  ['open agreements', { agreementState: 'required' }, false],
  ['nobody', { snapshot: SIGNED_OUT }, false],
  ['a service that is not configured', { snapshot: member({}, { configured: false }) }, false],
  ['an unknown membership', { snapshot: member({}, { membership: null }) }, false],
  ['an expired member on the platform', { snapshot: expired }, true],
  ['an expired member with own keys', { snapshot: expired, platformSource: false }, false],
  ['an expired member without translation', { snapshot: expired, outputMode: 'original' }, false],
  ['an expired member before the service has answered', { snapshot: { ...expired, serverReachable: null } }, false],
  ['an expired member without the platform', { snapshot: member({ status: 'EXPIRED', hostedAllowed: false }) }, false],
];
// The merge is shallow: a `snapshot` in the difference replaces the whole one, so rows must supply
// a complete snapshot.
for (const [who, difference, allowed] of starts)
  test(`a start is ${allowed ? 'allowed' : 'refused'} for ${who}`, () =>
    assert.equal(allowsStart({ ...ready, ...difference }), allowed));

/**
 * Patterns match the card tuple joined by commas, state first. An ending `,membership` proves the
 * problem area is set, and a `$` right after the text proves there is none. Null expects the card
 * to be left as it is.
 */
const cards: [string, Partial<StartReadinessFacts>, RegExp | null][] = [
  ['all is well', {}, /^configured,会员有效，接口测试为可选项/],
  ['a key is missing', { serviceReady: false }, /^needs-setup,会员有效；请继续填写千问当前接口配置。$/],
  ['nobody is signed in', { snapshot: SIGNED_OUT }, /^needs-setup,请先登录/],
  ['the membership is over', { snapshot: expired, platformSource: false }, /^needs-setup,会员已到期；续费/],
  ['only the agreements are open', { agreementState: 'required' }, /^needs-setup,请先阅读并同意/],
  [
    'the service is away',
    { snapshot: member({}, { serverReachable: false }) },
    /^error,.*已保留登录状态.*,membership$/,
  ],
  ['it is away at sign-in', { snapshot: { ...SIGNED_OUT, serverReachable: false } }, /^error,.*尚未验证.*,membership$/],
  [
    'it is not yet known to be back',
    { shownProblem: 'membership', snapshot: member({}, { serverReachable: null }) },
    null,
  ],
  ['it is back', { shownProblem: 'membership' }, /^configured/],
  ['another error shows', { shownProblem: 'audio', snapshot: member({}, { serverReachable: false }) }, null],
];
for (const [when, difference, expected] of cards)
  test(`the readiness card when ${when}`, () => {
    const card = startReadiness({ ...ready, ...difference });
    if (expected) assert.match(String(card), expected);
    else assert.equal(card, null);
  });

/**
 * The first row needs a sample that is active and has no end date, as only then does the detail
 * say 长期有效. With status NONE and no end date it stays empty.
 */
const panels: [MembershipSnapshot, string, string][] = [
  [signedIn(), '有效会员', '长期有效'],
  [member({ status: 'EXPIRED', endsAt: '2026-03-05T12:00:00' }), '会员已到期', '有效期至 2026 年 3 月 5 日'],
  [member({ status: 'NONE' }), '尚未开通会员', ''],
  [member({}, { membership: null }), '已登录', '会员状态尚未确认。'],
];
// The partial comparison leaves out `active`, which membershipView also returns.
for (const [snapshot, title, detail] of panels)
  test(`the panel says ${title}`, () => assert.partialDeepStrictEqual(membershipView(snapshot), { title, detail }));
