// The public chat service. It lives as long as the host, and has one run for each live session.
import { SingleFlight } from '../../shared/async.ts';
import { Generation } from '../../shared/generation.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type {
  ManualReplyReceipt,
  ManualReplyRequest,
  PreparedReplyRequest,
  PublicChatReplyPreview,
} from '../../shared/public-chat/public-chat-replies.ts';
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import type { PublicChatPreflightResult, PublicChatStatus } from '../../shared/public-chat/public-chat-status.ts';
import type { Unchecked } from '../../shared/unchecked.ts';
import { validateVodIveziCredentials } from '../relay/vodivezi-credentials.ts';
import { createPublicChatTranslationGuard } from '../rules/translation-guard.ts';
import { ChatFigures } from './chat-figures.ts';
import { checkConsent, withDefaults, type PublicChatOptions } from './chat-ports.ts';
import { createChatRun, type ChatRun } from './chat-run.ts';
import { preparePreview, sendPreview } from './manual-reply.ts';
import { readConfiguration, runPreflight } from './preflight.ts';
import type { Emit } from './room-scope.ts';

const NO_ROOM = { storedMessageCount: 0, preparedPreviewCount: 0 };

export function createVodIveziPublicChatService(options: PublicChatOptions) {
  const ports = withDefaults(options);
  const { now, getSettings, logger } = ports;
  const freshTally = (settings: PublicChatSettings) => ({
    figures: new ChatFigures(),
    translationGuard: createPublicChatTranslationGuard({ settings, now }),
  });

  /** Advanced by a stop and by the beginning of a run; either ends every start that still waits. */
  const starts = new Generation();
  const preflight = new SingleFlight<PublicChatPreflightResult>();
  let preflightLife: AbortController | undefined;
  let tally = freshTally(getSettings());
  let run: ChatRun | null = null;

  function snapshot(): PublicChatStatus {
    const { enabled, channel } = getSettings();
    const room = run?.roomScope()?.room;
    return {
      enabled,
      running: run !== null,
      paused: run?.isPaused() ?? false,
      provider: 'vodivezi',
      channelConfigured: channel !== '',
      actualProviderConnection: room !== undefined,
      ...tally.figures.read(),
      ...(room?.counts() ?? NO_ROOM),
      translationUsage: tally.translationGuard.snapshot(),
    };
  }

  const emit: Emit = (kind, detail) =>
    ports.onEvent({ kind, at: new Date(now()).toISOString(), detail, status: snapshot() } as PublicChatEvent);

  function requireRun(): ChatRun {
    if (!run) throw new Error('当前没有运行中的公屏连接');
    return run;
  }

  const cancelPreflight = () => preflightLife?.abort();

  async function probe(): Promise<PublicChatPreflightResult> {
    if (run) throw new Error('公屏运行中不能执行开播前检查');
    return preflight.run(async () => {
      preflightLife = new AbortController();
      return { ...(await runPreflight(ports, preflightLife.signal)), status: snapshot() };
    });
  }

  async function prepareManualReply(request: Unchecked<ManualReplyRequest>): Promise<PublicChatReplyPreview> {
    if (!run) throw new Error('请先开始直播并连接公屏，再回复观众');
    const scope = run.roomScope();
    if (!scope) throw new Error('公屏房间尚未确认，请等待连接恢复');
    return preparePreview(scope, request);
  }

  async function sendPreparedReply(request: Unchecked<PreparedReplyRequest> | string): Promise<ManualReplyReceipt> {
    const asked = requireRun();
    const scope = asked.roomScope();
    await checkConsent(ports);
    if (run !== asked || run.roomScope() !== scope) throw new Error('公屏会话已变化');
    if (!scope) throw new Error('公屏当前未连接，请等待恢复后再发送');
    const delivery = await sendPreview(scope, typeof request === 'string' ? { previewId: request } : request);
    return { ...delivery, status: snapshot() };
  }

  async function start(): Promise<PublicChatStatus> {
    if (run || !getSettings().enabled) return snapshot();
    const mark = starts.mark();
    await checkConsent(ports);
    if (!mark.isCurrent()) return snapshot();
    const { enabled, ready, errors, settings } = await readConfiguration(ports);
    if (!mark.isCurrent() || !enabled) return snapshot();
    if (!ready) throw new Error(errors[0]);
    validateVodIveziCredentials(await ports.getCredentials());
    if (!mark.isCurrent()) return snapshot();

    starts.advance();
    tally = freshTally(settings);
    run = createChatRun({ ports, emit, ...tally }, settings);
    tally.figures.goTo('connecting');
    emit('status', {});
    await run.connect();
    return snapshot();
  }

  function stop(reason = 'stopped'): PublicChatStatus {
    cancelPreflight();
    starts.advance();
    run?.end(reason);
    run = null;
    tally.figures.goTo('stopped');
    emit('status', {});
    logger('public_chat.stopped', { reason });
    return snapshot();
  }

  function setPaused(paused: boolean): PublicChatStatus {
    requireRun().setPaused(paused);
    emit('status', {});
    logger('public_chat.pause_changed', { paused, affectsManualReplies: false });
    return snapshot();
  }

  const configuration = (assertCurrent?: () => void) => readConfiguration(ports, assertCurrent);

  return Object.freeze({
    snapshot,
    configuration,
    cancelPreflight,
    probe,
    prepareManualReply,
    sendPreparedReply,
    start,
    stop,
    setPaused,
  });
}

export type PublicChatService = ReturnType<typeof createVodIveziPublicChatService>;
