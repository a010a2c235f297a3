// The host's side of a blind test: one verified freeze for each session, before its microphone may open.
import { join } from 'node:path';
import type { Log } from '../../base/log.ts';
import type { Lifecycle } from '../../platform/platform.ts';
import { SingleFlight } from '../../shared/async.ts';
import type { RequestOf } from '../../shared/bridge/bridge-sides.ts';
import type { CredentialStatuses, ProviderId } from '../../shared/providers/provider-types.ts';
import type { BlindTestFreezeResult, BlindTestRuntimeContext } from '../../shared/qa/blind-test.ts';
import type { RuntimeSessionRecord } from '../../shared/session-control/runtime-session.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { isPlainRecord, recordOf, type PlainRecord } from '../../shared/values.ts';
import {
  buildBlindTestFreezeEvidence,
  type BlindTestFreezeEvidence,
  type CompleteSettings,
} from './blind-test-freeze.ts';
import { assertBlindTestIdentityMatches, type BlindTestRun } from './commitments.ts';
import { verifyBlindTestFreezeEvidence, writeBlindTestFreezeEvidence } from './freeze-files.ts';
import { collectBlindTestRuntimeIdentity } from './runtime-identity.ts';
import { prepareBlindTestSafeRoot } from './safe-root.ts';

/**
 * Runs the freeze of a live session and holds it to the commitments the test was started with. A
 * session is registered by beginSession, a request then runs its freeze, and checkAfterRun has to
 * come before forgetSession, which drops the entry it reads. A freeze collects the identity of
 * sources and artifact, takes the snapshots from the ports, builds the evidence, writes it, reads
 * it back and binds its digest to the metrics. Segments are kept by session id, while the segment
 * counter and the startup identity are shared by the sessions of one host.
 */
export interface BlindTestHostPorts {
  readonly commitments: BlindTestRun;
  readonly lifecycle: Pick<Lifecycle, 'packaged' | 'appPath'>;
  readonly completeSettings: CompleteSettings;
  readonly log: Log;
  liveSession(): RuntimeSessionRecord | null;
  credentialStatuses(): Promise<CredentialStatuses>;
  productSnapshot(): unknown;
  marketSnapshot(): unknown;
  publicChatStatus(): unknown;
  readonly metrics: {
    getCurrent(): { readonly sessionId: string } | null;
    /** Returns whether the metrics accepted the event. */
    record(event: { at: string; type: string; sessionId: string; detail: PlainRecord }): boolean;
    flush(): Promise<void>;
    persistenceHealth(): { readonly ok: boolean };
  };
}

/**
 * The result stays null until a freeze has been written, verified and bound to the metrics. A
 * failed attempt leaves it null, so a later request can try again.
 */
interface Segment {
  readonly context: BlindTestRuntimeContext;
  readonly flight: SingleFlight<BlindTestFreezeResult>;
  result: BlindTestFreezeResult | null;
  /** The session's stop has begun. */
  cancelled: boolean;
}

/**
 * A live session may have the provider 'none'. freezeBlindTestSegment refuses that case and puts
 * the narrowed provider into a copy, so the flight keeps the provider seen at the request.
 */
type TranslatedSession = RuntimeSessionRecord & { readonly provider: ProviderId };

const narrowBlindTestCredentialStatuses = (statuses: CredentialStatuses) =>
  recordOf(['qwen', 'volcengine', 'vodivezi'] as const, (provider) => {
    // The statuses stand readable in the evidence, so two members are copied by name and whatever
    // else a status carries stays out.
    const { configured, authMode } = statuses[provider];
    return { configured, authMode };
  });

/**
 * The session's own failover code comes first as the reason. Without one, fallbackUsed gives
 * 'preflight_fallback' when true and 'initial_preflight_selection' when false, so the inspection,
 * which refuses an empty reason, finds a text.
 */
function selectionOf({
  provider,
  primaryProvider,
  standbyProvider,
  fallbackUsed,
  failoverReasonCode,
}: TranslatedSession) {
  return {
    effectiveProvider: provider,
    primary: primaryProvider,
    standby: standbyProvider,
    fallback: fallbackUsed,
    reason: failoverReasonCode || (fallbackUsed ? 'preflight_fallback' : 'initial_preflight_selection'),
  };
}

/**
 * Leaves out the session id; freezeSha256 is what ties a log line to its written file.
 */
function freezeLogDetail(evidence: BlindTestFreezeEvidence, freezeSha256: string) {
  return {
    segmentIndex: evidence.session.segmentIndex,
    effectiveProvider: evidence.providerSelection.effectiveProvider,
    gitWorktreeClean: evidence.gitWorktreeClean,
    sourceInventorySha256: evidence.sourceFreezeSummary.sourceInventorySha256,
    runtimeArtifactSha256: evidence.runtimeArtifactBinding.runtimeArtifactSha256,
    freezeSha256,
    aggregateSha256: evidence.aggregateSha256,
    priorSegmentBlindSampleMayHaveBeenObserved: evidence.priorSegmentBlindSampleMayHaveBeenObserved,
    currentSegmentBlindSampleObserved: false,
    currentSegmentBlindSampleAudioSubmitted: false,
    rawTextPersisted: false,
  };
}

export function createBlindTestHost(ports: BlindTestHostPorts) {
  const { commitments, lifecycle, metrics, log } = ports;
  const segments = new Map<string, Segment>();
  let startupIdentity: { readonly safeRoot: string } | null = null;
  let nextSegmentIndex = 0;

  // Collects the identity anew on each call and throws if either digest departs from the
  // commitments. Startup, the freeze and the check after the run all go through here, so a change
  // between these points is noticed.
  function assertBlindTestRuntimeStillBound() {
    const identity = collectBlindTestRuntimeIdentity(lifecycle.appPath);
    const inventorySha256 = identity.sourceFreezeSummary.sourceInventorySha256;
    assertBlindTestIdentityMatches(commitments, { inventorySha256 }, identity.runtimeArtifactBinding);
    return identity;
  }

  /** A failure caches nothing, so the next start tries again. */
  function requireStartupIdentity() {
    if (lifecycle.packaged) throw new Error('H1 随机盲测源码冻结只允许当前开发态；最终 EXE 使用独立成品门证据');
    // The root is prepared only after the identity has matched. Later calls return this cached
    // value without a new check, which is why the freeze checks the identity again itself.
    startupIdentity ??= {
      ...assertBlindTestRuntimeStillBound(),
      safeRoot: prepareBlindTestSafeRoot(lifecycle.appPath),
    };
    return startupIdentity;
  }

  // A refused event stops everything before the log line, and the result is returned only after
  // the flush, once persistence reports healthy. Returning earlier would count the segment as
  // frozen while its digest could be missing from the stored metrics.
  async function bindToMetrics(sessionId: string, evidence: BlindTestFreezeEvidence, sha256: string) {
    const { aggregateSha256, generatedAt: observedAt } = evidence;
    const { sessionIdSha256, segmentIndex } = evidence.session;
    const { effectiveProvider } = evidence.providerSelection;
    const facts = { segmentIndex, effectiveProvider, aggregateSha256, sessionIdSha256 };
    const detail = { ...facts, freezeSha256: sha256, observedAt };
    if (!metrics.record({ at: observedAt, type: 'blind_test.segment_freeze_bound', sessionId, detail }))
      throw new Error('H1 盲测冻结未能绑定当前会话指标');
    log('blind_test.freeze_created', freezeLogDetail(evidence, sha256));
    await metrics.flush();
    if (!metrics.persistenceHealth().ok) throw new Error('H1 盲测冻结会话指标未能持久化');
    return Object.freeze({ enabled: true, verified: true, sha256, ...facts } as const);
  }

  async function runBlindTestFreezeFlight(session: TranslatedSession, segment: Segment, sessionMemory: PlainRecord) {
    const { id: sessionId, provider } = session;
    // With no live session the id reads as undefined and differs from sessionId, so a missing
    // session counts as over, just as another one does.
    const isOver = () => segment.cancelled || ports.liveSession()?.id !== sessionId;
    const { safeRoot } = requireStartupIdentity();
    const segmentIndex = nextSegmentIndex;
    const segmentId = `${commitments.runKey}-segment-${String(segmentIndex).padStart(3, '0')}`;
    const credentialStatuses = narrowBlindTestCredentialStatuses(await ports.credentialStatuses());
    // A stop or a switch can happen during the await above, so the session is looked at again
    // before any snapshot is taken.
    if (isOver()) throw new Error('H1 盲测冻结期间会话已停止或切换');
    const identity = assertBlindTestRuntimeStillBound();
    if (metrics.getCurrent()?.sessionId !== sessionId) throw new Error('H1 盲测会话指标尚未绑定当前运行会话');

    // The settings leave the context here because the build takes them as a field of their own;
    // the rest joins the runtime metadata.
    const { settingsSnapshot, ...declared } = segment.context;
    // The build accepts exactly its listed fields, so one more member in the collected identity
    // would make it refuse the input.
    const input = {
      runtimeMetadata: { sessionId, segmentIndex, segmentId, ...selectionOf(session), ...declared },
      rawSavedSettings: settingsSnapshot,
      credentialStatuses,
      sessionMemory,
      productSnapshot: ports.productSnapshot(),
      marketSnapshot: ports.marketSnapshot(),
      publicChatSnapshot: { settings: settingsSnapshot.publicChat, status: ports.publicChatStatus() },
      ...identity,
      generatedAt: new Date().toISOString(),
    };
    const evidence = buildBlindTestFreezeEvidence(input, ports.completeSettings);
    const place = { safeRoot, outputDirectory: join(safeRoot, `blind-test-h1-${segmentId}-${provider}`) };
    // The last point at which a stop prevents the write. Nothing is awaited from here until the
    // metrics flush, so a stop during that flush finds the file already written.
    if (isOver()) throw new Error('H1 盲测冻结写入前会话已停止或切换');
    const { sha256 } = writeBlindTestFreezeEvidence({ ...place, evidence });
    if (verifyBlindTestFreezeEvidence(place).sha256 !== sha256) throw new Error('H1 盲测冻结写入后自校验失败');
    // Counts up before the metrics are bound. If the binding fails for segment-000, its file
    // exists already, and a retry takes segment-001 with a directory of its own. A failure before
    // this line keeps the number.
    nextSegmentIndex += 1;
    segment.result = await bindToMetrics(sessionId, evidence, sha256);
    return segment.result;
  }

  async function freezeBlindTestSegment(request: RequestOf<'freezeBlindTestSegment'>): Promise<BlindTestFreezeResult> {
    const fields = fieldsOf(request);
    if (Object.keys(fields).length !== 2 || !('sessionId' in fields && 'sessionMemory' in fields))
      throw new Error('H1 盲测冻结只接受会话标识和开麦前上下文；禁止传入样本、译文或文件信息');
    const { sessionId, sessionMemory } = fields;
    const session = ports.liveSession();
    if (!session || session.id !== sessionId) throw new Error('H1 盲测冻结会话与当前真实运行会话不一致');
    const { provider } = session;
    if (provider === 'none') throw new Error('H1 随机盲测只接受真实翻译服务商会话，不能用于仅原声模式');
    if (!isPlainRecord(sessionMemory)) throw new Error('H1 盲测冻结缺少开麦前本场上下文');
    const segment = segments.get(session.id);
    if (!segment) throw new Error('H1 盲测缺少 runtime:start 固化配置');

    // A finished result or a running flight answers a repeated request, marked as a duplicate. No
    // await lies between this check and the run below, so two requests cannot both pass it. If the
    // running flight fails, the repeated request fails with it.
    const earlier = segment.result ?? segment.flight.running;
    if (earlier) return { ...(await earlier), duplicate: true };
    return segment.flight.run(() => runBlindTestFreezeFlight({ ...session, provider }, segment, sessionMemory));
  }

  function isStillBound(): boolean {
    try {
      assertBlindTestRuntimeStillBound();
      return true;
    } catch {
      // A stop is never held up; its log record says that the check failed.
      return false;
    }
  }

  return Object.freeze({
    requireStartupIdentity,
    freezeBlindTestSegment,

    // Has to come before the freeze request, which refuses an unknown session id. A second call
    // for the same id replaces the entry, its result included.
    beginSession(sessionId: string, context: BlindTestRuntimeContext): void {
      segments.set(sessionId, { context, flight: new SingleFlight(), result: null, cancelled: false });
    },

    // Cancels first, then waits for a running flight. A flight past its last cancellation check
    // still sets the result, so reading it without the wait could report false for a segment that
    // was frozen. An unknown session id also reports false, but the binding is checked all the
    // same.
    async checkAfterRun(sessionId: string) {
      const segment = segments.get(sessionId);
      if (segment) segment.cancelled = true;
      // The request that started the freeze reports its failure.
      await segment?.flight.running?.catch(() => {});
      return {
        postRunBindingVerified: isStillBound(),
        currentSegmentBlindSampleMayHaveBeenObserved: Boolean(segment?.result),
      };
    },

    forgetSession: (sessionId: string) => void segments.delete(sessionId),
  });
}

export type BlindTestHost = ReturnType<typeof createBlindTestHost>;
