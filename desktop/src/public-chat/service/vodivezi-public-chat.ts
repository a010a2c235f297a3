// The public chat service. It lives as long as the host, and has one run for each live session.
import { SingleFlight } from '../../shared/async.ts';
import { BoundedSet } from '../../shared/bounded.ts';
import { Generation, type Mark } from '../../shared/generation.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type {
  ManualReplyReceipt,
  ManualReplyRequest,
  PreparedReplyRequest,
  PublicChatReplyPreview,
} from '../../shared/public-chat/public-chat-replies.ts';
import type { PublicChatConfiguration, PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import type {
  ChatProblem,
  PublicChatPreflightResult,
  PublicChatStatus,
} from '../../shared/public-chat/public-chat-status.ts';
import type { Unchecked } from '../../shared/unchecked.ts';
import { createPublicChatTranslationGuard } from '../rules/translation-guard.ts';
import { ChatFigures, failureText } from './chat-figures.ts';
import { checkConsent, withDefaults, type ChatPorts, type PublicChatOptions } from './chat-ports.ts';
import { createChatRun, type ChatRun } from './chat-run.ts';
import { KeyVerdicts } from './key-verdicts.ts';
import { preparePreview, sendPreview } from './manual-reply.ts';
import { readConfiguration, runPreflight } from './preflight.ts';
import type { Emit } from './room-scope.ts';

function setupProblemOf({
  errors,
  channelConfigured,
  credentialsConfigured,
}: PublicChatConfiguration): ChatProblem | null {
  const [text] = errors;
  if (!text) return null;
  return { text, area: channelConfigured && credentialsConfigured ? 'chat-translation' : 'public-chat' };
}

const MAX_REPLIES = 3000;
const NO_ROOM = { storedMessageCount: 0, preparedPreviewCount: 0 };

export function createVodIveziPublicChatService(options: PublicChatOptions) {
  const keys = new KeyVerdicts();
  const answered = new BoundedSet<string>(MAX_REPLIES);
  const echoes = new BoundedSet<string>(MAX_REPLIES);
  const given = withDefaults(options);
  const ports: ChatPorts = {
    ...given,
    translator: {
      translate: (request) =>
        keys.judge('translation', given.translator.translate(request), ({ providerCall }) => providerCall),
    },
  };
  const { now, getSettings, logger } = ports;
  const freshTally = (settings: PublicChatSettings) => ({
    figures: new ChatFigures(),
    translationGuard: createPublicChatTranslationGuard({ settings, now }),
  });

  /** Advanced by a stop and by the beginning of a run; either ends every start that still waits. */
  const starts = new Generation();
  const preflight = new SingleFlight<PublicChatPreflightResult>();
  let preflightLife: AbortController | undefined;
  /** The latest reading of the configuration decides which problem is shown. */
  const readings = new Generation();
  let setupProblem: ChatProblem | null = null;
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
      problem: enabled ? (setupProblem ?? keys.problem()) : null,
      translationUsage: tally.translationGuard.snapshot(),
    };
  }

  const emit: Emit = (kind, detail) =>
    ports.onEvent({ kind, at: new Date(now()).toISOString(), detail, status: snapshot() } as PublicChatEvent);

  function requireRun(): ChatRun {
    if (!run) throw new Error('当前没有运行中的公屏连接');
    return run;
  }

  async function configuration(assertCurrent?: () => void): Promise<PublicChatConfiguration> {
    const reading = readings.advance();
    const found = await readConfiguration(ports, assertCurrent);
    if (reading.isCurrent()) setupProblem = setupProblemOf(found);
    return found;
  }

  /** The host calls this whenever something has changed that the preflight depends on. */
  function cancelPreflight(): void {
    preflightLife?.abort();
    keys.forget();
    configuration().then(
      () => emit('status', {}),
      // Nobody waits for this reading, and the next one tells the same failure to somebody who does.
      () => {},
    );
  }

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

  /** Consent and credentials are checked by the connection, before each of its attempts. */
  async function begin(mark: Mark): Promise<void> {
    const { enabled, ready, errors, settings } = await configuration();
    if (!mark.isCurrent() || !enabled) return;
    if (!ready) throw new Error(errors[0]);
    starts.advance();
    run = createChatRun({ ports, emit, keys, answered, echoes, ...tally }, settings);
    tally.figures.goTo('connecting');
    emit('status', {});
    await run.connect();
  }

  async function start(): Promise<PublicChatStatus> {
    const settings = getSettings();
    if (run || !settings.enabled) return snapshot();
    preflightLife?.abort();
    tally = freshTally(settings);
    const mark = starts.mark();
    try {
      await begin(mark);
    } catch (failure) {
      // The state stays until the stop, so that the seller is told for as long as the comments are missing.
      if (mark.isCurrent()) tally.figures.goTo('error', failureText(failure, '公屏双向翻译启动失败'));
      throw failure;
    }
    return snapshot();
  }

  function stop(reason = 'stopped'): PublicChatStatus {
    preflightLife?.abort();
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
    noteNetwork: (isUp: boolean) => run?.noteNetwork(isUp),
  });
}

export type PublicChatService = ReturnType<typeof createVodIveziPublicChatService>;
