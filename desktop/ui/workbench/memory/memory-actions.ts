// What the seller can do to the term memory. The host makes each change, and its reply is the snapshot to draw.
import type {
  MemoryCandidate,
  MemoryEntry,
  MemoryEntrySaved,
  MemorySnapshot,
} from '../../../src/shared/memory/memory-types.ts';
import type { Control } from '../../dom/busy.ts';
import { askConfirmation } from '../../dom/questions.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import type { MemoryForm } from './memory-form.ts';
import { pairText } from './memory-rows.ts';
import { readUnusedTerms } from './term-use.ts';

export type MemoryActionPorts = Pick<PanelPorts, 'host' | 'elements' | 'actions'> &
  PanelPort<'account', 'collectSettings'> &
  PanelPort<'messages', 'showWorkbenchMessage'>;

/**
 * Stores and draws the snapshot of a reply. Actions call it before any later step that may still
 * fail, so the lists match the host even when the closing message cannot be composed.
 */
type Apply = (snapshot: MemorySnapshot) => void;
type Controls = readonly Control[];
type Saved = Pick<MemoryEntrySaved, 'entry' | 'snapshot'>;

const HIGH_RISK_QUESTION = '这条内容涉及价格、库存、时效或承诺。你确认它是当前真实有效、可以进入直播翻译的固定规则吗？';
const CLEAR_QUESTION = '确定清空这台电脑上的全部翻译记忆吗？请先导出备份；清空后无法从软件内恢复。';
const RECOVERY_QUESTION =
  '确认你已知晓：记忆库因损坏已重建，原有术语可能缺失；继续译音前应重新核对关键商品名、价格和承诺话术。';

/** Whether the next session takes a term along that has just been saved. */
async function useText(
  ports: MemoryActionPorts,
  { entry, snapshot }: Saved,
  used = '下一次开播生效。',
): Promise<string> {
  // readUnusedTerms gives a function that names why an entry is left out, or something falsy when
  // it is used. Entry and snapshot must come from the same change, or the answer describes an
  // older state.
  const reason = (await readUnusedTerms(ports, snapshot))(entry);
  return reason ? `下一次开播不会用到：${reason}。` : used;
}

export function createFormActions(ports: MemoryActionPorts, form: MemoryForm, apply: Apply) {
  const { host, elements, actions, messages } = ports;
  // Both form actions hand both buttons to runAction, as either button sends the same form.
  const controls = [elements.memorySave, elements.memoryCandidateSave];

  /** What the seller has typed meanwhile stays in the form. */
  async function finish<Reply extends { readonly snapshot: MemorySnapshot }>(request: Promise<Reply>): Promise<Reply> {
    // The mark has to be taken before the await. Taken after it, words typed while the host was
    // working would count as already sent, and the reset would wipe them.
    const typed = form.markTyped();
    const reply = await request;
    apply(reply.snapshot);
    // When the form is kept, the id of the entry being edited stays as well, so the next save is
    // again an edit of that entry.
    if (typed.isCurrent()) form.resetMemoryForm();
    return reply;
  }

  return {
    saveMemoryEntryFromForm: () =>
      actions.runAction({ controls, failureText: '无法保存记忆' }, async () => {
        const typed = form.memoryEntryFromForm();
        const saved = await finish(host.upsertMemory(typed));
        // An edit replaces its own entry, which is no merge.
        const merged = saved.replacedExisting && !typed.id;
        // Typing a term that is already stored gives replacedExisting without an id, so the
        // message speaks of a merge. Saving a loaded entry carries its id and gets the plain
        // message, whatever replacedExisting says.
        const done = merged ? '同语言的同一原词已合并更新' : '记忆已经人工确认并保存在本机';
        return `${done}，${await useText(ports, saved)}`;
      }),
    proposeMemoryCandidateFromForm: () =>
      actions.runAction({ controls, failureText: '无法保存待确认记忆' }, async () => {
        // With an entry loaded, memoryEntryFromForm would send that entry's id along with the
        // candidate. The proposal is therefore turned down before the host is called, and the form
        // keeps its content.
        if (form.editedId())
          return messages.showWorkbenchMessage('正在修改已确认记忆；请先取消修改，再把新内容放入待确认。');
        const candidate = { ...form.memoryEntryFromForm(), evidenceKind: 'operator-suggestion' } as const;
        const { replacedExisting } = await finish(host.createMemoryCandidate(candidate));
        // No look at unused terms here: a candidate takes no part in a session until
        // approveCandidate has turned it into an entry.
        return replacedExisting ? '相同范围的待确认建议已合并更新。' : '已放入“待我确认”，确认前不会影响真实翻译。';
      }),
  };
}

export function createRowActions(ports: MemoryActionPorts, form: MemoryForm, apply: Apply) {
  const { host, actions } = ports;
  return {
    setEntryEnabled: (entry: MemoryEntry, box: HTMLInputElement) =>
      actions.runAction({ controls: box, failureText: '无法修改记忆状态' }, async () => {
        // The choice is read before the request, since applying the reply may draw the box anew.
        const enabled = box.checked;
        const snapshot = await host.setMemoryEntryEnabled(entry.id, enabled);
        apply(snapshot);
        if (!enabled) return `“${entry.sourceText}”已停用，下一次开播生效。`;
        // The row's entry still has the state from before the click. Without the new value laid
        // over it, a term just switched on would be judged as one that is off.
        return `“${entry.sourceText}”已启用，${await useText(ports, { entry: { ...entry, enabled }, snapshot })}`;
      }),
    restoreEntry: (entry: MemoryEntry, controls: Controls) =>
      actions.runAction({ controls, failureText: '无法恢复历史版本' }, async () => {
        // This takes the first version below the current one, and so relies on the host listing
        // the newest first. For an entry at version 3, the list 3, 2, 1 gives 2, while 1, 2, 3
        // would give 1.
        const former = (await host.getMemoryVersions(entry.id)).find(({ version }) => version < entry.version);
        // The row offers this action from version 2 on, so an empty result means that the history
        // no longer holds an earlier version.
        if (!former) throw new Error('没有可恢复的上一版');
        const question = `确定恢复到版本 ${former.version} 吗？\n${pairText(former)}\n当前内容仍会保留在历史记录中。`;
        // Declining returns before the rollback is requested, and without a text to show.
        if (!(await askConfirmation(question))) return;
        apply((await host.rollbackMemory(entry.id, former.version)).snapshot);
        return `已恢复版本 ${former.version}，并生成新的可审计版本。`;
      }),
    removeEntry: (entry: MemoryEntry, controls: Controls) =>
      actions.runAction({ controls, failureText: '无法删除记忆' }, async () => {
        if (!(await askConfirmation(`确定删除“${pairText(entry)}”吗？删除后无法从本机记忆库恢复。`))) return;
        apply(await host.removeMemory(entry.id));
        // The form may still hold the entry that was just deleted, and saving it would send an id
        // that is gone. This comes after the request, so a refused deletion leaves the form alone.
        if (form.editedId() === entry.id) form.resetMemoryForm();
        return '记忆已删除，下一次开播不会再使用。';
      }),
    approveCandidate: ({ id, highRisk }: MemoryCandidate, controls: Controls) =>
      actions.runAction({ controls, failureText: '无法确认候选记忆' }, async () => {
        // An ordinary candidate skips the question. For a high-risk one a refusal ends the action
        // here, and the candidate goes on waiting.
        if (highRisk && !(await askConfirmation(HIGH_RISK_QUESTION))) return;
        // The confirmation flag is sent for ordinary candidates too. For a high-risk one it holds
        // true because this line is reached only after the seller has agreed.
        const { memory, snapshot } = await host.resolveMemoryCandidate(id, 'approve', { confirmedHighRisk: true });
        apply(snapshot);
        // Approval relies on the reply carrying the entry made from the candidate; the type alone
        // does not promise it.
        const saved = { entry: memory!, snapshot };
        return `候选记忆已人工确认，${await useText(ports, saved, '下一次开播会按适用范围使用。')}`;
      }),
    rejectCandidate: ({ id }: MemoryCandidate, controls: Controls) =>
      actions.runAction({ controls, failureText: '无法处理候选记忆' }, async () => {
        apply((await host.resolveMemoryCandidate(id, 'reject')).snapshot);
        return '这条候选已拒绝，不会进入真实翻译。';
      }),
  };
}

export function createStoreActions(ports: MemoryActionPorts, form: MemoryForm, apply: Apply) {
  const { host, elements, actions } = ports;
  return {
    setMemoryEnabledFromSwitch: () =>
      actions.runAction({ controls: elements.memoryEnabled, failureText: '无法切换记忆库' }, async () => {
        const enabled = elements.memoryEnabled.checked;
        apply(await host.setMemoryEnabled(enabled));
        return enabled ? '记忆库已开启，下一次开播会读取人工确认条目。' : '记忆库已关闭，下一次开播不会发送任何记忆。';
      }),
    exportMemoryToFile: () =>
      actions.saveToFile(
        { controls: elements.memoryExport, failureText: '记忆导出失败' },
        () => host.exportMemory(),
        ({ filePath }) => `本机记忆备份已导出：${filePath}`,
      ),
    importMemoryFromFile: () =>
      actions.runAction({ controls: elements.memoryImport, failureText: '记忆导入失败' }, async () => {
        const reply = await host.importMemory();
        // A closed file dialog changes nothing: list and form stay as they were, and no message
        // follows.
        if (reply.canceled) return;
        apply(reply.snapshot);
        // Unlike a save, an import empties the form whatever was typed, as the entry loaded into
        // it may have just been replaced.
        form.resetMemoryForm();
        const whyUnused = await readUnusedTerms(ports, reply.snapshot);
        // The count runs over the whole memory after the import, not over the imported entries.
        // Importing 5 into a memory that then holds 20, of which 3 are left out, reports 17.
        const used = reply.snapshot.entries.filter((entry) => !whyUnused(entry)).length;
        return `已导入 ${reply.imported} 条，其中合并更新 ${reply.replaced} 条；下一次开播会用到 ${used} 条专用词。`;
      }),
    clearMemoryFromPanel: () =>
      actions.runAction({ controls: elements.memoryClear, failureText: '无法清空记忆库' }, async () => {
        if (!(await askConfirmation(CLEAR_QUESTION))) return;
        apply(await host.clearMemory());
        // An entry being edited no longer exists after this, so its id must leave the form too.
        form.resetMemoryForm();
        return '本机记忆库已清空。';
      }),
    acknowledgeMemoryRecoveryFromNotice: () =>
      actions.runAction(
        { controls: elements.memoryRecoveryConfirm, failureText: '无法确认记忆库恢复状态' },
        async () => {
          if (!(await askConfirmation(RECOVERY_QUESTION))) return;
          // The host is told of a confirmation only after the question was answered with yes. The
          // snapshot in its reply is what lets the notice disappear.
          apply(await host.acknowledgeMemoryRecovery({ confirmed: true }));
          return '记忆库重建告警已由主播确认。请重新核对关键术语后再开始译音。';
        },
      ),
  };
}
