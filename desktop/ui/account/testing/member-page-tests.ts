// Opens the account panels in a page, against a host that answers as the membership service would.
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { joinMarkup } from '../../../scripts/join-markup.ts';
import { DOCUMENT_KINDS } from '../../../src/shared/host/agreements.ts';
import type { AccountChange } from '../../../src/shared/membership/membership-calls.ts';
import type { MembershipEventKind, MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { bareMarkup } from '../../state/testing/bare-markup.ts';
import { signedIn, SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import type { PageSources } from '../../testing/page-files.ts';
import { pageTests } from '../../testing/page-tests.ts';
import type { Answers } from '../../testing/scripted-host.ts';
import type * as center from '../compliance/compliance-center.ts';
import type * as memberPage from './member-page.ts';

export const PHONE = '13800000000';
/**
 * `PHONE` as the page shows it: the first three and last four digits stay and the four between are
 * masked. Both constants have to change together.
 */
export const MASKED_PHONE = '138****0000';

/**
 * Builds one row per document kind. `required` and `accepted` are opposites: with `required` true
 * no row is accepted, with false all are. Passing another `version` imitates documents that have
 * changed.
 */
export function agreements(required: boolean, version = 'v1') {
  const rows = DOCUMENT_KINDS.map((kind) => ({ kind, version, document_sha256: kind, url: '', accepted: !required }));
  return { required, agreements: rows };
}

/**
 * The reply to an account change, with the given membership state and nothing configured: no
 * credentials, no connections. The selection still names "connection-1" while the resolved ids are
 * null, so a test that needs a usable connection has to supply one itself.
 */
export function accountChange(state: MembershipSnapshot): AccountChange {
  const none = { configured: false, authMode: 'none', presentFields: [], updatedAt: '' } as const;
  const ids = { translationConnectionId: null, voiceConnectionId: null };
  const selection = { ...ids, unifiedConnectionId: 'connection-1' };
  return {
    state,
    credentialStatuses: { qwen: none, volcengine: none, vodivezi: none, 'context-text': none },
    directStatuses: {} as AccountChange['directStatuses'],
    apiConnections: { connections: [], selection, resolved: ids, protocolCatalog: [] },
  };
}

/**
 * Returns the throwing function instead of throwing, so the error arises when the page asks and
 * not while the table of answers is built.
 */
export function refuse(message: string): () => never {
  return () => {
    throw new Error(message);
  };
}

/**
 * What the host answers unless a test says otherwise. Most entries are functions that build their
 * reply on each call, so one test cannot alter the object another receives. The catalogue, the
 * context memory and the plans refuse, which makes a test that needs them give its own answer.
 */
const USUAL_ANSWERS: Answers = {
  getAccountAgreements: () => agreements(false),
  getMembershipStatus: () => SIGNED_OUT,
  getMembershipProfile: () => ({ accountId: 'account-1', phone: PHONE, email: null, emailVerified: false }),
  getMembershipRegistrationPolicy: () => ({ documents: agreements(true).agreements }),
  requestMembershipVerification: () => ({ challengeId: 'challenge-1', expiresAt: '', retryAfterSeconds: 0 }),
  getHostedCatalog: refuse('no catalog'),
  getContextMemoryConfiguration: refuse('no context memory'),
  getMembershipPlans: refuse('no plans'),
};

/** The real markup of the member's panels, and an empty element for everything else. */
function memberMarkup(): string {
  // Paths start from this file's directory, so the tests can run from any working directory.
  const markup = ['membership-panel', 'member-dialogs'].map((name) =>
    joinMarkup(join(import.meta.dirname, `../membership/${name}.html`)),
  );
  return bareMarkup(markup.join(''));
}

/**
 * Called once per test file, to fix the modules, the markup and the replacements; the function it
 * returns opens a page for one test.
 */
export function memberPageTests(testFile: ImportMeta, replace?: PageSources['replace']) {
  const openPage = pageTests<typeof memberPage & typeof center>(testFile, {
    modules: ['member-page.ts', '../compliance/compliance-center.ts'].map((path) => join(import.meta.dirname, path)),
    body: memberMarkup(),
    replace,
  });

  // `answers` replace the usual ones by name. `snapshot` is only what the page starts with:
  // `getMembershipStatus` still answers signed out, so a test that refreshes the membership must
  // override that answer as well.
  return async function openMemberPage(t: TestContext, answers: Answers = {}, snapshot = signedIn()) {
    const tested = await openPage(t, { answers: { ...USUAL_ANSWERS, ...answers } });
    // A handle is needed because the mounted object holds functions, which cannot be copied out of
    // the page. Later calls pass the handle back in.
    const window = await tested.ui.evaluateHandle((ui) => ui.mountMemberPage(ui.bridge));
    await window.evaluate((mounted, first) => mounted.startWith(first), snapshot);
    return {
      ...tested,
      window,
      // Pushes an event as the host would; the page handles it through the listener that
      // `mountMemberPage` registered.
      announce: (kind: MembershipEventKind, state: MembershipSnapshot, reasonCode?: string) =>
        tested.host.push('onMembershipEvent', { kind, state, at: '', detail: { reasonCode } }),
      /** Waits until the element's text contains `text`. */
      shows: (selector: string, text: string | RegExp) =>
        tested.page.locator(selector, { hasText: text }).waitFor({ state: 'attached' }),
      untilAgreements: (status: string) =>
        tested.page.waitForFunction((args) => args.window.state.account.agreementState === args.status, {
          window,
          status,
        }),
      /** The host's replies so far have reached the page. */
      settled: () => tested.ui.evaluate(({ bridge }) => bridge.getMembershipStatus()),
    };
  };
}
