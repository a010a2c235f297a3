// The steps of a start, from the preflight to the running session. After every wait they look for a stop request.
import { errorMessage } from '../../../src/shared/errors.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import { isCompanyFunded, type PlatformQuote } from '../../../src/shared/membership/membership-platform-types.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { CAPTION_PLACEHOLDERS } from '../../messages/caption-placeholders.ts';
import { paymentsUiEnabled } from '../../state/payment-flags.ts';
import type { LiveMemoryContext } from '../../state/records/live-record.ts';
import { START_CANCELLED } from '../session-context.ts';
import type { ControlContext } from './control-ports.ts';
import { startMessage } from './start-message.ts';
import { checkedHostedView, hostedQuoteRequest, runtimeStartMetadata, settingsForQuote } from './start-requests.ts';

/**
 * These texts also serve as markers. isQuoteDeclined compares a failure with them word for word,
 * so confirmQuote has to throw them unchanged.
 */
const QUOTE_DECLINED = { free: '已取消，翻译没有开始。', paid: '已取消平台计费确认，尚未建立模型连接' } as const;

/** The seller's own choice in the price's box, and no trouble. */
export const isQuoteDeclined = (failure: string) => isOneOf(failure, Object.values(QUOTE_DECLINED));

/**
 * A stop can arrive during any wait. Called after the wait, this throws START_CANCELLED, which
 * leaves the start before its next step acquires anything more.
 */
function assertStartNotCancelled({ state }: ControlContext): void {
  if (state.live.liveStopRequested) throw new Error(START_CANCELLED);
}

async function confirmQuote(ctx: ControlContext): Promise<PlatformQuote> {
  const { host, elements, state, account } = ctx;
  // Without a loaded catalogue this is false, and the start is then refused unless the payments
  // interface is enabled.
  const isFree = state.service.hostedCatalog?.service_policy.mode === 'PUBLIC_BETA';
  if (!paymentsUiEnabled() && !isFree) throw new Error('PUBLIC_BETA_NOT_READY');
  const route = account.selectedHostedRoute();
  if (!route) throw new Error('请先选择平台线路');
  const request = hostedQuoteRequest(route, {
    voice: elements.hostedVoice.value,
    voiceClone: account.voiceCloneRequested(),
    providerVoice: account.isProviderVoiceRoute(route),
  });
  const quote = await host.confirmHostedQuote(request);
  // The stop is looked for before the answer, so a stop during the confirmation counts as a
  // cancelled start and not as a declined quote.
  assertStartNotCancelled(ctx);
  if (!quote) throw new Error(isFree ? QUOTE_DECLINED.free : QUOTE_DECLINED.paid);
  return quote;
}

async function startHostSession(ctx: ControlContext, settings: Settings, quote: PlatformQuote | null): Promise<void> {
  const { host, account, workbench, panels } = ctx;
  const { live, probe } = ctx.state;
  // Saved connections are resolved only for a direct session off the platform. Other sessions pass
  // nulls, which runtimeStartMetadata turns into undefined ids.
  const ownConnections = settings.apiSource !== 'platform' && settings.connectionMode === 'direct';
  const connections = ownConnections ? account.resolvedApiConnections() : { translation: null, voice: null };
  // Both conditions are needed: a null age means that no probe can be reused for these settings,
  // even if the last one did call the provider.
  const providerCallObserved =
    workbench.reusableProbeAgeMs(settings) !== null && probe.lastProbeResult?.actualProviderCall === true;
  account.stopMicrophoneLevelMeter();
  const reply = await host.startRuntime(runtimeStartMetadata(settings, { quote, connections, providerCallObserved }));
  assertStartNotCancelled(ctx);

  // The view is checked against the quote before it is kept. A mismatch throws here, so the voice
  // clone selection is not cleared, no text says that translation has begun, and acceptStart is
  // not reached.
  if (quote) {
    live.keepHostedSession(checkedHostedView(reply.hosted, quote, settings));
    account.clearVoiceCloneSelection();
    workbench.showServiceStatus(
      'hostedStatus',
      isCompanyFunded(quote.funding_source) ? '本场翻译已开始。' : '本场翻译已开始，按实际用量扣豆。',
    );
  }
  if (reply.publicChat) panels.applyPublicChatStatus(reply.publicChat);
  live.acceptStart(reply, settings, connections);
  workbench.renderLiveTuningStatus();
}

function emptyMemoryContext({ state }: ControlContext, { memoryScope }: Settings): LiveMemoryContext {
  // Used for original output and for a failed fetch. The revision is that of the memory now in the
  // store, or 0 when there is none.
  return {
    enabled: false,
    revision: state.stores.currentMemory?.revision ?? 0,
    appliedCount: 0,
    entries: [],
    phrases: {},
    protectedTargets: [],
    truncated: false,
    scope: memoryScope,
  };
}

/** A session is translated without its terms rather than not at all. */
async function fetchMemoryContext(ctx: ControlContext, settings: Settings): Promise<LiveMemoryContext> {
  const { targetLanguage, memoryScope: scope } = settings;
  const sessionId = ctx.state.live.runtimeSessionId;
  try {
    const memory = await ctx.host.getMemorySessionContext({ targetLanguage, scope, sessionId });
    const { revision, enabled, appliedCount, truncated, retrievalMode } = memory;
    // Counts the filled fields of the scope: two filled and one empty give 2. The event carries
    // this count and not the scope's values.
    const scopeSpecificity = Object.values(scope).filter(Boolean).length;
    const detail = { revision, enabled, appliedCount, truncated, targetLanguage, scopeSpecificity, retrievalMode };
    ctx.events().record('memory.session_snapshot', detail);
    return memory;
  } catch (error) {
    // The error ends here and the start goes on. With translated output, a ready start then
    // reports 0 loaded terms.
    ctx.events().record('memory.session_fallback', { reason: errorMessage(error) || 'memory_unavailable' });
    return emptyMemoryContext(ctx, settings);
  }
}

async function freezeBlindTestSegmentBeforeMicrophone(ctx: ControlContext, memory: LiveMemoryContext): Promise<void> {
  const { live, startup } = ctx.state;
  const result = await ctx.host.freezeBlindTestSegment({ sessionId: live.runtimeSessionId, sessionMemory: memory });
  assertStartNotCancelled(ctx);
  // When the bootstrap reply requires the blind test, a result that is not both enabled and
  // verified ends the start. Without that requirement the start goes on and shows nothing.
  if (result.enabled && result.verified)
    ctx.workbench.showSessionDetail('随机盲测运行体已冻结；现在接入的口播不会改变本场规则。');
  else if (startup.bootstrapReply?.blindTestRequired) throw new Error('随机盲测运行体未能在开麦前完成冻结，已阻止启动');
}

async function prepareMemory(ctx: ControlContext, settings: Settings): Promise<LiveMemoryContext> {
  // Original output fetches no terms and also skips the blind test freeze.
  if (settings.outputMode === 'original') return emptyMemoryContext(ctx, settings);
  const memory = await fetchMemoryContext(ctx, settings);
  // This check has to stay outside fetchMemoryContext, whose catch would turn the cancellation
  // into an empty context. It also keeps a stopped start from freezing a segment.
  assertStartNotCancelled(ctx);
  await freezeBlindTestSegmentBeforeMicrophone(ctx, memory);
  return memory;
}

function goLive(ctx: ControlContext, settings: Settings, memory: LiveMemoryContext): void {
  const { workbench, panels } = ctx;
  const { live, stores, alerts } = ctx.state;
  live.goLive(memory, { epochMs: ctx.epochNow(), monotonicMs: ctx.now() });
  // It asks for a new start, and would now seem to speak of this session.
  alerts.withdraw('unclean-run');
  panels.lockMemoryPanel();
  if (stores.currentProductKnowledge) panels.applyProductKnowledge(stores.currentProductKnowledge);
  if (stores.currentMarketCompliance) panels.applyMarketCompliance(stores.currentMarketCompliance);
  const translates = settings.outputMode !== 'original';
  // The placeholders and zeroed figures are set before the session is opened, so they cannot
  // overwrite its first real lines.
  workbench.showLine('source', CAPTION_PLACEHOLDERS.source);
  workbench.showLine('translation', translates ? CAPTION_PLACEHOLDERS.translation : '仅原声模式不调用翻译接口。');
  workbench.showMetric('metricSession', '连接中');
  workbench.showMetric('metricFirstText', '—');
  workbench.showMetric('metricEvents', '0');
}

/** Whatever it has acquired when it fails is the caller's to release. */
export async function runStartSteps(ctx: ControlContext): Promise<void> {
  const { workbench, messages } = ctx;
  const { live, startup } = ctx.state;
  const checked = await workbench.runLivePreflight(false);
  workbench.clearProblemArea();
  assertStartNotCancelled(ctx);

  // Original output needs no quote, even when the platform is the chosen source.
  const onPlatform = checked.apiSource === 'platform' && checked.outputMode !== 'original';
  const quote = onPlatform ? await confirmQuote(ctx) : null;
  // The steps below must use these settings and not the checked ones. With a quote the two can
  // differ in voice, speech rate, region and models.
  const settings = quote ? settingsForQuote(checked, quote) : checked;
  await startHostSession(ctx, settings, quote);
  const memory = await prepareMemory(ctx, settings);
  assertStartNotCancelled(ctx);

  // The live state gets its memory and start times before the session object is opened. The last
  // wait of the start follows, and its outcome may be recovering, which is no failure and only
  // changes the message.
  goLive(ctx, settings, memory);
  const outcome = await ctx.openSession().start();
  assertStartNotCancelled(ctx);
  // This comes after the last check, so a start that was stopped in the meantime throws instead
  // and leaves the rest to the caller.
  live.endStart();
  workbench.renderPauseButton();

  const hostedAudio = live.hostedSession?.translationOutputMode === 'audio';
  // A style that is not in the catalogue gives an undefined label, for which the message has a
  // word of its own.
  const style = startup.bootstrapReply?.styleCatalog.presenterStyles.find(({ id }) => id === settings.presenterStyle);
  const free = quote !== null && isCompanyFunded(quote.funding_source);
  const message = startMessage({ settings, outcome, memory, free, hostedAudio, styleLabel: style?.label });
  messages.showProgress(message, 'success');
}
