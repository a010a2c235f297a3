// Creates the membership client, and ends what belonged to a member when the account changes.
import { once } from 'node:events';
import { join } from 'node:path';
import { checkServerIdentity, connect } from 'node:tls';
import { buildConfig } from '../../base/build-config.ts';
import { UnreadableSignInError } from '../../membership/account/session-file.ts';
import { createMembershipClient } from '../../membership/membership-client.ts';
import { endsAccountWork } from '../../membership/platform-route/platform-sessions.ts';
import { ensureLocalMembershipService } from '../../membership/service/local-service.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import type { DamageCode } from '../../shared/host/storage-messages.ts';
import type { MembershipEvent, MembershipSnapshot } from '../../shared/membership/membership-types.ts';
import { asRecord } from '../../shared/values.ts';
import { osName } from '../about-application.ts';
import type { HostState } from '../host-state.ts';
import type { MembershipRuntime } from '../services.ts';
import { reportDamage } from '../stored-files.ts';

const CERTIFICATE_WITHIN_MS = 3000;

export function membershipAddress({ platform, process }: HostState): string {
  const builtIn = platform.lifecycle.packaged ? buildConfig.membershipUrl : buildConfig.developmentMembershipUrl;
  return process.env.MORVIK_MEMBERSHIP_URL?.trim() || builtIn;
}

async function ensureLocalService({ platform, process, log }: HostState) {
  const { packaged: isPackaged, appPath } = platform.lifecycle;
  try {
    const desktopRoot = join(appPath, 'desktop');
    return await ensureLocalMembershipService({ isPackaged, appPath, desktopRoot, environment: process.env });
  } catch (error) {
    const code = errorCode(error) || 'LOCAL_START_FAILED';
    log('membership.local_service_failed', { code, ...asRecord(asRecord(error).startupDetail) });
    throw error;
  }
}

/** The application starts without the service too: each request to it tries again. */
export async function startLocalMembershipService(host: HostState): Promise<void> {
  try {
    host.log('membership.local_service', await ensureLocalService(host));
  } catch (error) {
    await host.platform.dialogs.showError('会员后台未就绪', errorMessage(error));
  }
}

async function beforeMembershipRequest(host: HostState): Promise<void> {
  // A running lease keeps its own rules for heartbeats and grace.
  if (host.isLive()) return;
  const result = await ensureLocalService(host);
  if (result.status === 'started') host.log('membership.local_service_recovered', result);
}

/** Sends nothing. Nor does it check the certificate, of which only the name counts. */
async function isServiceBehind(address: string): Promise<boolean> {
  const { hostname, port } = new URL(address);
  const target = { host: hostname, port: Number(port || 443), servername: hostname };
  const socket = connect({ ...target, rejectUnauthorized: false }).on('error', () => {});
  try {
    await once(socket, 'secureConnect', { signal: AbortSignal.timeout(CERTIFICATE_WITHIN_MS) });
    return checkServerIdentity(hostname, socket.getPeerCertificate()) === undefined;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

/**
 * Where the computer's battery is empty, its clock begins years ago, and no service's certificate is valid then. An
 * antivirus or a company's network that reads every connection shows a certificate of its own, which only Windows trusts.
 */
const CERTIFICATE_FAULTS: Readonly<Record<string, DamageCode>> = {
  CERT_NOT_YET_VALID: 'clock-wrong',
  CERT_HAS_EXPIRED: 'clock-wrong',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'connection-scanned',
  SELF_SIGNED_CERT_IN_CHAIN: 'connection-scanned',
  UNABLE_TO_GET_ISSUER_CERT_LOCALLY: 'connection-scanned',
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: 'connection-scanned',
};

async function fetchOrNameFault(host: HostState, ...request: Parameters<typeof fetch>): Promise<Response> {
  try {
    const response = await fetch(...request);
    host.services.operationalWarnings?.withdraw('clock-wrong');
    host.services.operationalWarnings?.withdraw('connection-scanned');
    return response;
  } catch (error) {
    const code = errorCode(asRecord(error).cause) || errorCode(error);
    // Whoever cannot sign in has only the report to show what the network says.
    host.log('membership.request_failed', { code });
    const fault = CERTIFICATE_FAULTS[code];
    // The login page of a hotel's network comes in the service's place, and its own certificate may have run out long ago.
    if (fault && (await isServiceBehind(membershipAddress(host)))) reportDamage(host, fault);
    throw error;
  }
}

const membershipStatus = ({ membership }: MembershipSnapshot) => membership?.status ?? 'UNKNOWN';

/** Events also come during the start-up, before the later services exist. */
function reactToMembership({ services, log, push }: HostState, event: MembershipEvent): void {
  const { kind, state, detail } = event;
  services.platformSessions?.onMembershipEvent(event);
  services.publicChatService?.noteNetwork(state.serverReachable !== false);
  if (state.authenticated) services.operationalWarnings?.withdraw('sign-in-unreadable');
  if (endsAccountWork(event)) {
    services.contextMemory?.endMemberWork(state.authenticated);
    void services.translationMaterials?.clear();
    services.publicChatService?.cancelPreflight();
  }
  log(`membership.${kind}`, {
    membershipStatus: membershipStatus(state),
    authenticated: state.authenticated,
    activeTranslation: state.activeTranslation,
    reasonCode: detail.reasonCode ?? 'none',
    tokenPersistedInLog: false,
  });
  push('onMembershipEvent', event);
}

/** Also restores the stored sign-in; when that cannot be read, the member is signed out. */
export async function initializeMembershipClient(host: HostState): Promise<MembershipRuntime> {
  const { platform, services, appDataPath } = host;
  const membershipClient = createMembershipClient({
    baseUrl: membershipAddress(host),
    sessionFilePath: appDataPath('membership-session.vault.json'),
    installFilePath: appDataPath('membership-install.json'),
    topupIntentFilePath: appDataPath('membership-topup-intents.vault.json'),
    codec: platform.protectedStrings,
    appVersion: platform.lifecycle.version,
    osName,
    endDirectSession: async () => services.directTransport?.stop() ?? null,
    beforeMembershipRequest: () => beforeMembershipRequest(host),
    onEvent: (event) => reactToMembership(host, event),
    fetch: (...request) => fetchOrNameFault(host, ...request),
    timers: host.timers,
  });
  await membershipClient.initialize().catch((error: unknown) => {
    if (!(error instanceof UnreadableSignInError)) throw error;
    // Failing here would fail every later start too. The next sign-in replaces the file.
    host.log('membership.sign_in_unreadable', { message: error.message });
    reportDamage(host, 'sign-in-unreadable');
  });
  const state = membershipClient.snapshot();
  host.log('membership.client_initialized', {
    configured: state.configured,
    authenticated: state.authenticated,
    membershipStatus: membershipStatus(state),
    tokenExposedToRenderer: false,
  });
  return { membershipClient };
}
