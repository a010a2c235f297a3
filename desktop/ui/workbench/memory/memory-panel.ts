// The term memory's panel. It draws the host's last snapshot, and is locked while a session runs.
import type { MemoryCandidate, MemoryEntry, MemorySnapshot } from '../../../src/shared/memory/memory-types.ts';
import { isBusy, setDisabled, type Control } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { createRecordList } from '../lists/record-list.ts';
import type { PanelPort } from '../panel-ports.ts';
import { createFormActions, createRowActions, createStoreActions, type MemoryActionPorts } from './memory-actions.ts';
import { createMemoryForm, type MemoryFormPorts } from './memory-form.ts';
import { candidateRowView, entryRowView, memorySummaryText } from './memory-rows.ts';
import { createStorageNotices } from './storage-notices.ts';

type Ports = MemoryActionPorts &
  PanelPort<'messages', 'withdrawFailure'> &
  MemoryFormPorts &
  PanelPort<'state', 'live'> & { readonly refreshMaterials: () => void };

const NO_ENTRIES = '还没有记忆。手工确认一条后，下一次开播会把它作为固定术语交给真实接口。';

/** While its request is under way the box shows the seller's choice; after that, what the host has stored. */
function showStored(box: HTMLInputElement, stored: boolean): void {
  if (!isBusy(box)) box.checked = stored;
}

/**
 * The box of one row. The row's entry changes with each snapshot while the element and its
 * listener stay, so the listener reads the entry last passed to update(). That must have happened
 * once before the box can be used.
 */
function createEntryBox(toggle: (entry: MemoryEntry, box: HTMLInputElement) => Promise<void>) {
  const element = setAttributes(shellElement('input'), { type: 'checkbox' });
  let shown: MemoryEntry;
  // While the request runs, a redraw leaves the busy box alone, so it is set once more at the end.
  // After a success the entry shown is the new one; after a refusal it is still the old one, and a
  // box just unticked is ticked again.
  element.addEventListener('change', () => void toggle(shown, element).then(() => showStored(element, shown.enabled)));
  return {
    element,
    update(entry: MemoryEntry): void {
      shown = entry;
      showStored(element, entry.enabled);
      // The label names what a click will do, not the present state: an enabled entry reads "停用"
      // followed by its word.
      setAttributes(element, { 'aria-label': `${entry.enabled ? '停用' : '启用'}${entry.sourceText}` });
    },
  };
}

export function createMemoryPanel(ports: Ports) {
  const { elements, account } = ports;
  const { stores, live } = ports.state;
  const form = createMemoryForm(ports);
  const { renderMemoryRecoveryNotice, showOperationsNotice } = createStorageNotices(ports);
  // applyMemorySnapshot can be passed on before its declaration because functions are hoisted. It
  // uses the lists and controls created below, though, so nothing may call it before
  // createMemoryPanel has finished.
  const formActions = createFormActions(ports, form, applyMemorySnapshot);
  const rowActions = createRowActions(ports, form, applyMemorySnapshot);
  const storeActions = createStoreActions(ports, form, applyMemorySnapshot);

  // A label is looked up in the whole provider catalog, which is too slow to do for each of 500 rows.
  const labels = new Map<string, string>();
  function languageLabel(code: string): string {
    const label = labels.get(code) ?? account.languageLabelWithCode(code);
    labels.set(code, label);
    return label;
  }

  const entries = createRecordList(elements.memoryList, {
    keyOf: ({ id }: MemoryEntry) => id,
    view: (entry) => entryRowView(entry, languageLabel),
    actions: { edit: form.editMemoryEntry, restore: rowActions.restoreEntry, remove: rowActions.removeEntry },
    createBox: () => createEntryBox(rowActions.setEntryEnabled),
    placeholder: elements.memoryEmpty,
  });
  const candidates = createRecordList(elements.memoryCandidateList, {
    keyOf: ({ id }: MemoryCandidate) => id,
    view: (candidate) => candidateRowView(candidate, languageLabel),
    actions: { approve: rowActions.approveCandidate, reject: rowActions.rejectCandidate },
  });
  // Collected once, when the panel is made, so a control put into the form later would not be
  // locked. Clearing and exporting are missing here because they also depend on whether the memory
  // is empty.
  const lockedWhileLive = [
    elements.memoryEnabled,
    elements.memoryImport,
    ...elements.memoryForm.querySelectorAll<Control>('input, select, button'),
    ...elements.memoryScopePanel.querySelectorAll('input'),
  ];

  function applyMemorySnapshot(snapshot: MemorySnapshot): void {
    // Storing comes first: the lock below and the form, when it saves an edit, read the snapshot
    // from the store and not from this argument.
    stores.keepMemory(snapshot);
    renderMemoryRecoveryNotice(snapshot);
    showStored(elements.memoryEnabled, snapshot.enabled);
    setText(elements.memorySummary, memorySummaryText(snapshot));
    setText(elements.memoryCandidateSummary, `${snapshot.candidates.length} 条`);
    candidates.draw(snapshot.candidates, '目前没有待确认记忆。');
    entries.draw(snapshot.entries, NO_ENTRIES);
    // Locking comes last, so that rows just drawn during a session are locked too and the buttons
    // follow the new total.
    lockMemoryPanel();
  }

  function lockMemoryPanel(): void {
    ports.refreshMaterials();
    // Before the first snapshot the total is unknown and the controls stay as they are. The
    // materials are refreshed even then.
    if (!stores.currentMemory) return;
    const empty = stores.currentMemory.summary.total === 0;
    for (const control of lockedWhileLive) setDisabled(control, live.liveRunning);
    entries.lock(live.liveRunning);
    candidates.lock(live.liveRunning);
    setDisabled(elements.memoryClear, live.liveRunning || empty);
    // An export changes nothing in the memory, so a running session does not lock it; only an
    // empty memory does.
    setDisabled(elements.memoryExport, empty);
  }

  async function toggleMemory(): Promise<void> {
    await storeActions.setMemoryEnabledFromSwitch();
    // The switch is still busy while the action applies its reply, so it is set here once more. A
    // refused request thus returns it to the stored state, and without a snapshot it shows off.
    showStored(elements.memoryEnabled, stores.currentMemory?.enabled === true);
  }

  return {
    applyMemorySnapshot,
    lockMemoryPanel,
    showOperationsNotice,
    isEditingMemoryEntry: () => form.editedId() !== '',
    listeners: [
      on(elements.memoryRecoveryConfirm, 'click', storeActions.acknowledgeMemoryRecoveryFromNotice),
      on(elements.memoryForm, 'submit', formActions.saveMemoryEntryFromForm),
      on(elements.memoryCandidateSave, 'click', formActions.proposeMemoryCandidateFromForm),
      on(elements.memoryCancel, 'click', form.resetMemoryForm),
      on(elements.memoryEnabled, 'change', toggleMemory),
      on(elements.memoryExport, 'click', storeActions.exportMemoryToFile),
      on(elements.memoryImport, 'click', storeActions.importMemoryFromFile),
      on(elements.memoryClear, 'click', storeActions.clearMemoryFromPanel),
    ],
  };
}
