// Tells the seller which of the owner's callbacks failed, and lets the voice go on.
import { guardCallbacks, type Notify } from '../playback/guarded-callbacks.ts';
import type { IntegratedPlayerCallbacks } from './player-options.ts';

/**
 * Names the callbacks in the messages to the seller; onError has no entry, since it is the channel
 * that carries them.
 */
const labels: Partial<Record<keyof IntegratedPlayerCallbacks, string>> = {
  onSubtitle: '字幕回调',
  onBeforeAudioSchedule: '安排声音前的业务回调',
  onTimeStretch: '原生译音追赶统计',
  onAudioScheduled: '声音调度统计回调',
  onFirstAudioScheduled: '首段声音统计回调',
  onNodeEnded: '声音自然结束统计回调',
  onNodeCancelled: '声音取消统计回调',
  onDrop: '丢包统计回调',
  onSentenceDone: '句子完成统计回调',
  onSevereBacklog: '严重积压统计回调',
  onSubtitleOnlyReady: '仅字幕就绪回调',
};

export function guardPlayerCallbacks(callbacks: IntegratedPlayerCallbacks): Notify<IntegratedPlayerCallbacks> {
  // The report goes straight to the owner's onError, not through the guarded set, and is skipped
  // when the owner gave none.
  return guardCallbacks(callbacks, (name) =>
    callbacks.onError?.(`${labels[name]}异常；声音状态仍按实际 WebAudio 结果记录`),
  );
}
