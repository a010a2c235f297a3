// The notice that an AI translates, spoken once before a live session: by our separate voice, or by the platform's server.
import { playAiOpening } from '../../audio/playback/opening-prompt.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { dueServerOpening } from '../output/voices/separate-voice-setup.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionParts } from '../session-parts.ts';

const OPENING_TIMEOUT_MS = 30_000;
const NOT_PLAYED = '开场语音提示未播完，本次同传尚未开始。';
const REFUSED = { authentication: SESSION_REFUSALS.keyRefusedAtStart, quota: SESSION_REFUSALS.quotaSpentAtStart };

export function hasOpening(ctx: SessionContext): boolean {
  return Boolean(ctx.aiOpeningText || dueServerOpening(ctx));
}

/** For a platform session with the provider's own voice, whose opening comes on a socket of its own. */
export async function playServerOpening(parts: Pick<SessionParts, 'ctx' | 'ending' | 'output'>): Promise<void> {
  const { ctx, ending, output } = parts;
  if (!ctx.qwenOwnVoice || !dueServerOpening(ctx)) return;
  const url = ctx.window.facts().hostedSession?.urls.tts;
  if (!url || !output.stages) throw new Error('开场语音提示尚未配置。');
  const { graph: context, mixLimiter: destination } = output.stages;
  const { timers, media } = ctx;
  const playing = playAiOpening({
    url,
    context,
    destination,
    signal: ending.signal,
    socketFactory: media.openSocket,
    timers,
  });
  await playing.finally(() => ending.assertStartAllowed());
  await confirmServerOpening(parts);
}

async function confirmServerOpening({
  ctx: { host, window },
  ending,
}: Pick<SessionParts, 'ctx' | 'ending'>): Promise<void> {
  ending.assertStartAllowed();
  const sessionId = window.facts().hostedSession?.sessionId ?? '';
  const view = await host.confirmHostedOpeningPlayed(sessionId);
  ending.assertStartAllowed();
  if (view.sessionId !== sessionId || !view.aiOpening?.completed) throw new Error('开场提示确认未完成。');
  window.noteHostedOpeningConfirmed(view);
}

/** Without an opening, a voice that cannot connect is no failure: subtitles go on while it recovers. */
export async function prepareSeparateVoice(
  parts: Pick<SessionParts, 'ctx' | 'ending' | 'separateVoice'>,
): Promise<void> {
  const { ctx, ending, separateVoice } = parts;
  const connected = await separateVoice.connect();
  const { player } = separateVoice;
  if (dueServerOpening(ctx)) {
    if (!(await player?.waitForServerOpeningPlayed())) throw new Error(NOT_PLAYED);
    await confirmServerOpening(parts);
  }
  if (!ctx.aiOpeningText || ctx.window.facts().openingPlayedSessions.has(ctx.memorySessionId)) return;
  if (separateVoice.refusal) throw new Error(REFUSED[separateVoice.refusal]);
  if (!connected) throw new Error(SESSION_REFUSALS.voiceNotConnectedAtStart);
  if (!player?.enqueue(ctx.aiOpeningText)) throw new Error(SESSION_REFUSALS.openingNotSpoken);
  const idle = await player.waitForPlaybackIdle(OPENING_TIMEOUT_MS);
  // A voice that was lost is idle too, without having spoken.
  if (!idle || separateVoice.unavailable || separateVoice.returning || ending.begun)
    // Volcengine lets a connection open, and refuses an account only when it is to speak.
    throw new Error(separateVoice.refusal ? REFUSED[separateVoice.refusal] : NOT_PLAYED);
  ctx.window.noteOpeningPlayed(ctx.memorySessionId);
}
