// The seven checkpoints of a real live-stream set-up, in the order of the file and of every list.
import type { LiveAcceptanceCheckpoint, LiveAcceptanceCheckpointId } from '../../shared/qa/live-acceptance.ts';
import { deepFreeze } from '../../shared/values.ts';

export const LIVE_ACCEPTANCE_SCHEMA_VERSION = 1;
export const REAL_EVIDENCE_CLASS = 'real-observation';

/**
 * The order matters to callers: the two checkpoints that need no account come first, so a slice
 * from index 2 gives the five that do. The list is frozen because its ids and flags are shared by
 * everything derived from it below.
 */
export const LIVE_ACCEPTANCE_CHECKPOINTS = deepFreeze([
  { id: 'local_audio_route', label: '本地音频路由', requiresTikTokAccount: false },
  { id: 'live_studio_local_recording', label: 'Live Studio 本地录制', requiresTikTokAccount: false },
  { id: 'tiktok_true_push', label: 'TikTok 真实推流', requiresTikTokAccount: true },
  { id: 'mobile_audience_audio', label: '手机观众端音频', requiresTikTokAccount: true },
  { id: 'mobile_audience_subtitles', label: '手机观众端字幕', requiresTikTokAccount: true },
  { id: 'public_chat_receive', label: 'TikTok 公屏接收', requiresTikTokAccount: true },
  { id: 'public_chat_send', label: 'TikTok 公屏发送', requiresTikTokAccount: true },
]);

export const CHECKPOINT_IDS: readonly LiveAcceptanceCheckpointId[] = LIVE_ACCEPTANCE_CHECKPOINTS.map(({ id }) => id);

/**
 * Derived from the flag, so a checkpoint added above with `requiresTikTokAccount: true` joins this
 * list without a second edit.
 */
export const TIKTOK_ACCOUNT_CHECKPOINT_IDS: readonly LiveAcceptanceCheckpointId[] = Object.freeze(
  LIVE_ACCEPTANCE_CHECKPOINTS.filter(({ requiresTikTokAccount }) => requiresTikTokAccount).map(({ id }) => id),
);

export const NO_EVIDENCE = Object.freeze({ evidenceClass: '', evidencePath: '', observedAt: '', tester: '' } as const);

export function untestedCheckpoint(updatedAt: string): LiveAcceptanceCheckpoint {
  // The spread copies the four empty strings into a new object, so checkpoints never share the
  // frozen `NO_EVIDENCE` itself.
  return { status: 'untested', ...NO_EVIDENCE, updatedAt };
}
