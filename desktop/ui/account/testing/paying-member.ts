// The account panels with the payments switched on, answered by a real host and the membership stand-in's open shop.
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { RequestFault } from '../../../../stand-ins/membership/state.ts';
import { until } from '../../../src/base/testing/until.ts';
import { signedInHost } from '../../../src/host/testing/signed-in-host.ts';
import { REQUEST_TIMEOUT_MS } from '../../../src/membership/service/http.ts';
import type { BridgeEvents } from '../../../src/shared/bridge/bridge-events.ts';
import { realAnswers } from '../../testing/real-answers.ts';
import { memberPageTests } from './member-page-tests.ts';

/** What can become of an answer. Only the last request has no effect. */
export const FAULTS: Readonly<Record<'lost' | 'garbled' | 'late' | 'refused', () => RequestFault>> = {
  // Every entry is a function, so each use gets a fresh fault.
  lost: () => ({ drop: true }),
  // Not valid JSON, so the answer arrives but cannot be parsed as such.
  garbled: () => ({ raw: '<html>' }),
  // The promise never settles, so the request ends only through the host's own timeout.
  late: () => ({ until: new Promise(() => {}) }),
  refused: () => ({ code: 'RESOURCE_BUSY', status: 503 }),
};

export function payingMemberTests(testFile: ImportMeta) {
  const flagsOn = join(import.meta.dirname, '../../state/testing/payment-flags-on.ts');
  // The page is built with the switched-on flags in place of `payment-flags.ts`, for every test of
  // the file.
  const openMemberPage = memberPageTests(testFile, { 'payment-flags.ts': flagsOn });

  return async function openPayingMember(t: TestContext) {
    const real = await signedInHost(t);
    const { state } = real.service;
    const account = state.accounts[0]!;
    // The shop and the account are changed before `refreshMembership` is asked, so that the
    // snapshot the page starts with already shows an unpaid member under a paid policy.
    state.shop.open = true;
    account.membership.status = 'NONE';
    account.membership.service_policy.mode = 'PAID';
    const opened = await openMemberPage(t, realAnswers(real), await real.ask('refreshMembership'));
    const { page, host, window } = opened;
    const main = real.platform.window('main')!;
    // Events that the real host sends to its main window are passed on to the page. This begins
    // once the page is open; a failed push is ignored, so it does not fail the test.
    t.mock.method(main, 'send', (kind: keyof BridgeEvents, payload: never) => {
      host.push(kind, payload).catch(() => {});
    });
    // Without this wait a test could act before the agreements have been answered.
    await opened.untilAgreements('accepted');
    // The same name may appear on a panel and in a dialog; hidden matches are dropped and the last
    // one in the document is taken.
    const button = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true }).last();

    return {
      ...opened,
      real,
      state,
      account,
      button,
      press: (name: string) => button(name).click(),
      sees: (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor(),
      agree: () => page.getByRole('checkbox', { name: /我已/ }).filter({ visible: true }).last().check(),
      display: (features: 'payment' | 'membership') =>
        page.evaluate((name) => document.body.setAttribute(`data-${name}-features`, 'visible'), features),
      openTopup: () => window.evaluate(({ account: panels }) => panels.openTopupDialog()),

      /** Does `act` while the answer of `route` goes wrong in that way, and returns once the host has given up on it. */
      async withFault(route: string, fault: keyof typeof FAULTS, act: () => Promise<unknown>): Promise<void> {
        // The fault is set before the action and the wait ends when the entry is gone. For "late"
        // the clock may move only then: advanced before the request has started, it would not run
        // out that request's timeout.
        state.next[route] = FAULTS[fault]();
        await act();
        await until(() => !state.next[route]);
        if (fault === 'late') await real.clock.advance(REQUEST_TIMEOUT_MS);
      },
    };
  };
}
