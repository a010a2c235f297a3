// Own-key leases and platform sessions. An account runs one of them at a time.
import { isDeepStrictEqual } from 'node:util';
import { PROVIDER_CATALOG } from '../../desktop/src/providers/catalog/provider-catalog.ts';
import { perMinuteMicro } from '../../desktop/src/shared/membership/bean-pricing.ts';
import { QWEN38_MODEL } from '../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord, textOf } from '../../desktop/src/shared/values.ts';
import { agreementState } from './legal-routes.ts';
import { member, newId, newToken, refuse, type Call, type Routes } from './routes.ts';
import { bookEntry } from './shop.ts';
import type { Account, PlatformSession, Task } from './state.ts';

const INTERVAL_SECONDS = 15;
/** After this long without a request, a task may be replaced by the account's next one. */
const SILENCE_MS = 180_000;

const MICRO_PER_TOKEN = { audio_input_token: 40, text_output_token: 100, audio_output_token: 160 };

const price = {
  id: 'price-demo-1',
  route_id: 'route-qwen-beijing',
  components: [
    {
      purpose: 'translation',
      provider: 'qwen',
      region: 'beijing',
      model: QWEN38_MODEL,
      items: Object.entries(MICRO_PER_TOKEN).map(([item, numerator]) => ({
        item,
        price: { numerator, denominator: 1 },
      })),
    },
  ],
};

const MICRO_PER_MINUTE = Math.round(perMinuteMicro(price.components[0]!.items)!.typical);

const { languages } = PROVIDER_CATALOG.qwen;
const capabilities = {
  qwen: {
    translation: {
      target_languages: languages.map(({ code }) => code),
      audio_target_languages: languages.filter(({ audioOutput }) => audioOutput).map(({ code }) => code),
      upstream_output_modes: ['audio', 'text'],
      voice_clone: { supported: true, models: [QWEN38_MODEL] },
    },
    tts: { target_languages: [] },
  },
};

const policyOf = (account: Account) => ({ ...account.membership.service_policy, revision: 1 });

function assertMembership({ membership: { status } }: Account): void {
  if (status !== 'ACTIVE') refuse(status === 'EXPIRED' ? 'MEMBERSHIP_EXPIRED' : 'MEMBERSHIP_REQUIRED', 403);
}

function newTask(kind: string, requestId: unknown, account: Account, call: Call): Task {
  const { state, now } = call;
  assertMembership(account);
  if (agreementState(account, call).required) refuse('AGREEMENT_REQUIRED', 403);
  for (const task of [...state.leases, ...state.platformSessions]) {
    if (task.accountId !== account.id || !task.active) continue;
    if (now - task.lastHeardAt < SILENCE_MS) refuse('ACTIVE_TASK_CONFLICT', 409);
    task.active = false;
  }
  const request = { request: call.body, requestId: textOf(requestId) };
  return { id: newId(kind), accountId: account.id, ...request, active: true, lastHeardAt: now };
}

function touchTask<Kind extends Task>(tasks: Kind[], account: Account, { ids, now }: Call): Kind {
  const task = tasks.find(({ id, accountId }) => id === ids[0] && accountId === account.id);
  if (!task) refuse('LEASE_NOT_FOUND', 404);
  if (!task.active) refuse('LEASE_INACTIVE', 409);
  task.lastHeardAt = now;
  return task;
}

const taskOfRequest = <Kind extends Task>(tasks: Kind[], account: Account, { body }: Call) =>
  tasks.find(({ accountId, requestId }) => accountId === account.id && requestId === body.request_id);

/** Ends what the request has opened, if anything. */
function retire(tasks: Task[], account: Account, call: Call) {
  if (!call.state.knowsRetire) refuse('INVALID_REQUEST', 404);
  const task = taskOfRequest(tasks, account, call);
  if (task) task.active = false;
  return { session_id: task?.id ?? null, state: 'CLOSED' };
}

function startSession(account: Account, call: Call): PlatformSession {
  const { state, body } = call;
  if (!state.platform.available) refuse('HOSTED_UNAVAILABLE', 503);
  if (body.route_id !== price.route_id) refuse('PRICE_UNAVAILABLE', 409);
  if (body.expected_price_id !== price.id || body.expected_policy_revision !== policyOf(account).revision)
    refuse('QUOTE_EXPIRED', 409);
  if (state.platform.fundingSource === 'WALLET' && account.walletMicro <= 0) refuse('WALLET_INSUFFICIENT', 402);
  const session = { ...newTask('platform', body.request_id, account, call), reports: [] };
  state.platformSessions.push(session);
  return session;
}

const costOf = (usage: Record<string, string> = {}) =>
  Object.entries(MICRO_PER_TOKEN).reduce((sum, [item, micro]) => sum + micro * Number(usage[item] ?? 0), 0);

/** Accepts the next sequence number, or an unchanged repeat of the last report. Anything else is a client error. */
function takeReport(account: Account, call: Call, final: boolean) {
  const session = touchTask(call.state.platformSessions, account, call);
  const paidByWallet = call.state.platform.fundingSource === 'WALLET';
  const last = session.reports.at(-1);
  const report = {
    sequence: Number(call.body.sequence),
    usage: asRecord(call.body.usage) as Record<string, string>,
    final,
  };
  if (!isDeepStrictEqual(report, last)) {
    const expected = (last?.sequence ?? 0) + 1;
    const cost = costOf(report.usage) - costOf(last?.usage);
    if (!(cost >= 0) || report.sequence !== expected) refuse('INVALID_REQUEST');
    if (paidByWallet) account.walletMicro -= cost;
    if (paidByWallet && final) bookEntry(call.state.shop, account.id, 'USAGE', -costOf(report.usage), call.now);
    session.reports.push(report);
  }
  if (final) session.active = false;
  else if (paidByWallet && account.walletMicro <= 0) refuse('WALLET_INSUFFICIENT', 402);
  const leftMicro = Math.max(0, account.walletMicro);
  const balance = {
    session_balance_micro: String(leftMicro),
    consumption_micro_per_minute: String(MICRO_PER_MINUTE),
    estimated_remaining_seconds: Math.floor((leftMicro * 60) / MICRO_PER_MINUTE),
    grace_left_micro: '0',
    grace_active: false,
  };
  return { session_id: session.id, accepted_sequence: report.sequence, ...(paidByWallet && balance) };
}

export const sessionRoutes: Routes = {
  'POST translation-sessions': member((account, call) => {
    const task = newTask('lease', call.headers['idempotency-key'], account, call);
    const lease = { ...task, heartbeats: 0, endReason: null };
    call.state.leases.push(lease);
    return { id: lease.id, interval_seconds: INTERVAL_SECONDS, translation_tuning: call.state.translationTuning };
  }),

  'POST translation-sessions/retire': member((account, call) => retire(call.state.leases, account, call)),

  'POST translation-sessions/:id/heartbeat': member((account, call) => {
    assertMembership(account);
    touchTask(call.state.leases, account, call).heartbeats++;
    return {};
  }),

  'POST translation-sessions/:id/end': member((account, call) => {
    Object.assign(touchTask(call.state.leases, account, call), { active: false, endReason: textOf(call.body.reason) });
    return {};
  }),

  'GET hosted/catalog': member((account, { state: { platform } }) => ({
    available: platform.available,
    routes: [{ ...price, available: platform.available }],
    direct_price: price,
    capabilities,
    admission: 'OPEN',
    service_policy: policyOf(account),
    funding_source: platform.fundingSource,
  })),

  'POST platform-sessions': member((account, call) => {
    const { platform } = call.state;
    const session = taskOfRequest(call.state.platformSessions, account, call) ?? startSession(account, call);
    if (!session.active || !isDeepStrictEqual(session.request, call.body)) refuse('START_REQUEST_CONFLICT', 409);
    return {
      session_id: session.id,
      configuration: session.request,
      funding_source: platform.fundingSource,
      service_policy: policyOf(account),
      price,
      token: newToken(),
      endpoint: platform.endpoint,
      model: QWEN38_MODEL,
      interval_seconds: platform.intervalSeconds ?? INTERVAL_SECONDS,
      public_key_pins: platform.pins,
    };
  }),

  'POST platform-sessions/retire': member((account, call) => retire(call.state.platformSessions, account, call)),

  'POST platform-sessions/:id/credential': member((account, call) => ({
    session_id: touchTask(call.state.platformSessions, account, call).id,
    token: newToken(),
  })),

  'POST platform-sessions/:id/heartbeat': member((account, call) => takeReport(account, call, false)),
  'POST platform-sessions/:id/stop': member((account, call) => takeReport(account, call, true)),
};
