// A real membership client connected to the membership stand-in, on a clock that only the test moves.
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { startMembershipService } from '../../../../stand-ins/membership/server.ts';
import { DEMO_ACCOUNT, newAccount } from '../../../../stand-ins/membership/state.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { until } from '../../base/testing/until.ts';
import { createMemoryProtectedStrings } from '../../platform/testing/memory-platform.ts';
import type { BridgeCalls } from '../../shared/bridge/bridge-calls.ts';
import type { BridgeMember } from '../../shared/bridge/bridge-sides.ts';
import type { AgreementVersion, MembershipEvent } from '../../shared/membership/membership-types.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { createMembershipClient, type MembershipClientOptions } from '../membership-client.ts';

export const DEMO_LOGIN = { identifier: DEMO_ACCOUNT.phone, password: DEMO_ACCOUNT.password };
/**
 * This account exists only because `signedOutMember` adds it to the service's state.
 */
export const OTHER_LOGIN = { identifier: '13900000000', password: 'other-pass-1' };

/**
 * Copies just the fields that name a document and its exact text, and leaves out others, such as
 * whether it was accepted before.
 */
export const acceptanceOf = (documents: readonly AgreementVersion[]) =>
  documents.map(({ kind, version, document_sha256 }) => ({ kind, version, document_sha256, accepted: true as const }));

/**
 * The member's name determines both the arguments and the result, so a call with the wrong values
 * does not compile.
 */
type Ask = <Member extends BridgeMember>(
  member: Member,
  ...values: Parameters<BridgeCalls[Member]>
) => Promise<ReturnType<BridgeCalls[Member]>>;

/** Signs the demo member in through the bridge of a started host, and accepts the agreements. */
export async function signIn(ask: Ask): Promise<void> {
  await ask('loginMembership', DEMO_LOGIN);
  // The inner request runs first: the acceptance must repeat the versions and hashes that the
  // service currently lists.
  await ask('acceptAccountAgreements', acceptanceOf((await ask('getAccountAgreements')).agreements));
}

export type Member = Awaited<ReturnType<typeof signedOutMember>>;

export async function signedOutMember(t: TestContext, overrides: Partial<MembershipClientOptions> = {}) {
  // Months count from zero, so this is 1 November 2026. Client and service both read this clock
  // and agree on the time.
  const clock = new ManualClock(Date.UTC(2026, 10, 1));
  const service = await startMembershipService({ now: clock.now, print: () => {} });
  // Registered right after the start, so the service is closed even if the rest of the setup or
  // the test fails.
  t.after(service.close);
  const { state } = service;
  state.accounts.push(
    newAccount({ id: 'account-other', phone: OTHER_LOGIN.identifier, password: OTHER_LOGIN.password }),
  );
  const folder = temporaryFolder(t);
  const codec = createMemoryProtectedStrings();
  const events: MembershipEvent[] = [];

  // `changes` come last and win over the defaults. Unless they bring other timers, the client gets
  // a manual clock of its own: its `now` follows `clock`, but `clock.tick` does not fire its
  // timers.
  async function openClient(userData: string, changes: Partial<MembershipClientOptions>) {
    const client = createMembershipClient({
      baseUrl: service.url,
      sessionFilePath: join(userData, 'membership-session.vault.json'),
      installFilePath: join(userData, 'membership-install.json'),
      topupIntentFilePath: join(userData, 'membership-topup-intents.vault.json'),
      codec,
      appVersion: '1.2.3',
      osName: 'win32-x64',
      endDirectSession: async () => null,
      onEvent: () => {},
      now: clock.now,
      timers: new ManualClock(),
      ...changes,
    });
    // Awaited before the client is handed out, so no test uses one that is still initializing.
    await client.initialize();
    return client;
  }

  // This client's timers run on the shared clock, so `clock.tick` reaches them. An override of
  // `onEvent` replaces the recording, and `events` then stays empty.
  const client = await openClient(folder, { timers: clock, onEvent: (event) => events.push(event), ...overrides });

  return {
    client,
    clock,
    service,
    state,
    folder,
    codec,
    events,
    sessionFile: join(folder, 'membership-session.vault.json'),
    /** A client over the same files, as after a restart. */
    restart: (changes: Partial<MembershipClientOptions> = {}) => openClient(folder, changes),
    // A new folder means no stored session or installation file, while the service and its
    // accounts stay the same.
    otherInstallation: () => openClient(temporaryFolder(t), {}),
    // Counts from the start of the service, requests of the sign-in included. The text must match
    // exactly, as in 'GET wallet'.
    requestsTo: (route: string) => state.requests.filter((request) => request === route).length,

    /** The events since the last call, each as its kind and its reason code. */
    takeEvents: () => events.splice(0).map(({ kind, detail }) => [kind, detail.reasonCode].join(' ').trim()),

    /** The service handles the next request to `route`, but delays its response. */
    holdAnswer(route: string) {
      // The entry leaves `state.next` when the service takes the request, and `arrived` waits for
      // that. The answer stays back until `release` is called, so a test must not await the
      // request before.
      const { promise, resolve } = Promise.withResolvers<void>();
      state.next[route] = { until: promise };
      return { arrived: () => until(() => !state.next[route]), release: resolve };
    },
  };
}

/** Signed in, with the agreements accepted and no event left to take. */
export async function signedInMember(t: TestContext, overrides?: Partial<MembershipClientOptions>): Promise<Member> {
  const member = await signedOutMember(t, overrides);
  const { compliance, login } = member.client;
  await login(DEMO_LOGIN);
  await compliance.acceptAgreements(acceptanceOf((await compliance.getAgreements()).agreements));
  // Removes what the sign-in and the acceptance reported, so a test's first `takeEvents` shows
  // only its own events.
  member.takeEvents();
  return member;
}
