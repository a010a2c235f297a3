// The two notices about this computer's storage: a memory that had to be rebuilt, and a log that cannot be written.
import type { OperationalWarning } from '../../../src/shared/host/operations.ts';
import { DAMAGE_MESSAGES } from '../../../src/shared/host/storage-messages.ts';
import type { MemorySnapshot } from '../../../src/shared/memory/memory-types.ts';
import { setDisabled } from '../../dom/busy.ts';
import { setHidden, setText } from '../../dom/update.ts';
import { joinParts } from '../lists/row-view.ts';
import type { PanelPort } from '../panel-ports.ts';

type Ports = PanelPort<'messages', 'withdrawFailure'> &
  PanelPort<
    'elements',
    'memoryRecovery' | 'memoryRecoveryDetail' | 'memoryRecoveryConfirm' | 'operationsNotice' | 'operationsNoticeDetail'
  >;

export function createStorageNotices({ elements, messages }: Ports) {
  return {
    renderMemoryRecoveryNotice({ recovery }: MemorySnapshot): void {
      const shown = recovery.requiresAcknowledgement && !recovery.acknowledged;
      // A start that was refused for it has left its refusal on the line.
      if (!shown && !elements.memoryRecovery.hidden) messages.withdrawFailure();
      setHidden(elements.memoryRecovery, !shown);
      setDisabled(elements.memoryRecoveryConfirm, !shown);
      if (!shown) return;
      const sentences = [
        recovery.warning || '记忆库已隔离损坏文件并重建空库。',
        recovery.recoveredFilename && `隔离文件：${recovery.recoveredFilename}。`,
        '请先核对术语；确认前字幕可用，但译音不能启动。',
      ];
      setText(elements.memoryRecoveryDetail, joinParts(sentences, ' '));
    },
    /** Nothing hides it again. */
    showOperationsNotice({ code, message, droppedRecords }: Omit<OperationalWarning, 'at'>): void {
      const sentences = [
        message || '日志或指标暂时无法写入。',
        droppedRecords > 0 && `已安全丢弃 ${droppedRecords} 条运行记录。`,
        // A damaged file's message says itself what it means for the translation, and what to do.
        !(code in DAMAGE_MESSAGES) && '同传不会因此中断；请尽快检查磁盘空间和目录权限。',
      ];
      setText(elements.operationsNoticeDetail, joinParts(sentences, ' '));
      setHidden(elements.operationsNotice, false);
    },
  };
}
