// The live acceptance checklist and its form. No view of the window displays it; it is only kept current.
import { Generation } from '../../../src/shared/generation.ts';
import {
  LIVE_ACCEPTANCE_STATUSES,
  REAL_OBSERVATION_ATTESTATION,
  type LiveAcceptanceSnapshot,
  type SummarisedCheckpoint,
} from '../../../src/shared/qa/live-acceptance.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { setDisabled } from '../../dom/busy.ts';
import { createKeyedList, type Row } from '../../dom/keyed-list.ts';
import { on } from '../../dom/listeners.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setClass, setOptions, setText, setValue } from '../../dom/update.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import { acceptanceFormView, acceptanceSummaryText, checkpointStatusText } from './acceptance-view.ts';

export type AcceptancePorts = Pick<PanelPorts, 'elements' | 'actions'> &
  PanelPort<'host', 'getLiveAcceptance' | 'chooseLiveAcceptanceEvidence' | 'updateLiveAcceptanceCheckpoint'> &
  PanelPort<'messages', 'showWorkbenchMessage'>;

/**
 * The elements are made once for a row, and update only rewrites the class and the two texts on
 * them. The class follows the status alone, while the verdict text also takes a missing account
 * into account.
 */
function createCheckpointRow(): Row<SummarisedCheckpoint> {
  const label = shellElement('span');
  const verdict = shellElement('span', 'tf-tag');
  const element = shellElement('li', '', label, verdict);
  return {
    element,
    update(checkpoint) {
      setClass(element, checkpoint.status);
      setText(label, checkpoint.label);
      setText(verdict, checkpointStatusText(checkpoint));
    },
  };
}

/**
 * A snapshot from the host enters through applyLiveAcceptance, whether it was loaded, saved or
 * handed in by a caller. The form keeps no copy of its own: tester, evidence path, statement and
 * status are read back from the controls whenever it is drawn or saved.
 */
export function createAcceptanceCard({ host, elements, messages, actions }: AcceptancePorts) {
  const { acceptanceTester: tester, acceptanceEvidencePath: evidence, acceptanceAttestation: attestation } = elements;
  const { acceptanceStatus: statusSelect, acceptanceAccountAvailable: accountBox } = elements;
  // Null until the first snapshot. Until then no checkpoint is found, so drawing, filling and
  // saving the form return without doing anything.
  let currentLiveAcceptance: LiveAcceptanceSnapshot | null = null;
  // Numbers the loads, so that an answer can tell whether a later load has started since.
  const loads = new Generation();
  const rows = createKeyedList(elements.acceptanceList, { keyOf: ({ id }) => id, createRow: createCheckpointRow });

  // Undefined before the first snapshot, and when the select's value matches no checkpoint id.
  const chosenCheckpoint = () =>
    currentLiveAcceptance?.summary.checkpoints.find(({ id }) => id === elements.acceptanceCheckpoint.value);

  // The select yields a plain string. One that is not a known status, as from a select without
  // options, counts as "untested".
  const chosenStatus = () => (isOneOf(statusSelect.value, LIVE_ACCEPTANCE_STATUSES) ? statusSelect.value : 'untested');

  // The status can be passed in because a stored one has to be drawn before the select holds it.
  // Without an argument the select's own value is used.
  function renderAcceptanceForm(status = chosenStatus()): void {
    const checkpoint = chosenCheckpoint();
    if (!checkpoint) return;
    const view = acceptanceFormView({
      accountBlocked: checkpoint.accountBlocked,
      status,
      tester: tester.value,
      evidencePath: evidence.value,
      attested: attestation.checked,
    });
    // The view may answer with another status than it was given: "passed" comes back as "blocked"
    // while the account is missing.
    setOptions(statusSelect, view.statusOptions, view.status);
    for (const control of [tester, evidence, elements.acceptanceEvidenceButton, attestation])
      setDisabled(control, !view.needsEvidence);
    // Leaving "passed" withdraws the statement. Going from "passed" to "failed" and back therefore
    // needs a new tick before saving.
    attestation.checked &&= view.needsEvidence;
    setDisabled(elements.acceptanceSave, !view.canSave);
  }

  function fillAcceptanceForm(): void {
    const checkpoint = chosenCheckpoint();
    // The summary's checkpoints are a list for display. The stored tester, evidence and statement
    // lie in the state, under the same id.
    const stored = checkpoint && currentLiveAcceptance?.state.checkpoints[checkpoint.id];
    if (!stored) return;
    setValue(tester, stored.tester);
    setValue(evidence, stored.evidencePath);
    attestation.checked = stored.evidenceAttestation === REAL_OBSERVATION_ATTESTATION;
    // Comes after the three fields are set, since drawing reads them from the controls to decide
    // whether saving is allowed.
    renderAcceptanceForm(stored.status);
  }

  function applyLiveAcceptance(snapshot: LiveAcceptanceSnapshot): void {
    currentLiveAcceptance = snapshot;
    setText(elements.acceptanceSummary, acceptanceSummaryText(snapshot.summary));
    rows.draw(snapshot.summary.checkpoints);
    // The options must be in place before the form is filled, because the chosen checkpoint is
    // looked up by this select's value.
    setOptions(elements.acceptanceCheckpoint, snapshot.summary.checkpoints);
    fillAcceptanceForm();
  }

  async function loadLiveAcceptance(): Promise<void> {
    const load = loads.advance();
    // After a failure the card keeps what it shows: a save would report the same failure.
    const snapshot = await host.getLiveAcceptance({ tiktokAccountAvailable: accountBox.checked }).catch(() => null);
    // Ticking the account box and clearing it again starts two loads. If the first answers last,
    // it is dropped, so the card matches the box.
    if (!snapshot || !load.isCurrent()) return;
    applyLiveAcceptance(snapshot);
    const { performed, warnings } = snapshot.recovery;
    if (performed && warnings[0]) messages.showWorkbenchMessage(`现场验收状态已安全恢复：${warnings[0]}`);
  }

  function chooseAcceptanceEvidence(): Promise<void> {
    const action = { controls: elements.acceptanceEvidenceButton, failureText: '无法选择验收证据' };
    return actions.runAction(action, async () => {
      const { canceled, filePath } = await host.chooseLiveAcceptanceEvidence();
      // A cancelled dialog leaves the earlier path and its statement as they were.
      if (canceled) return;
      setValue(evidence, filePath);
      // The statement was given for the earlier file, so a newly chosen one has to be attested
      // again.
      attestation.checked = false;
      // Setting controls from code fires no input or change event, so the form is redrawn by hand.
      renderAcceptanceForm();
    });
  }

  function saveAcceptanceCheckpoint(): Promise<void> {
    return actions.runAction({ controls: elements.acceptanceSave, failureText: '无法保存现场验收状态' }, async () => {
      // Read once before the request: the closing text then concerns the checkpoint that was sent,
      // even if another is selected meanwhile.
      const checkpointId = chosenCheckpoint()?.id;
      if (!checkpointId) return undefined;
      const status = chosenStatus();
      if (status === 'passed') messages.showWorkbenchMessage('正在校验真实媒体证据并生成完整性指纹…');
      const snapshot = await host.updateLiveAcceptanceCheckpoint({
        checkpointId,
        status,
        evidencePath: evidence.value,
        tester: tester.value,
        attestedRealObservation: attestation.checked,
        tiktokAccountAvailable: accountBox.checked,
      });
      applyLiveAcceptance(snapshot);
      // The text follows the status in the host's answer, not the one asked for. If "passed" was
      // sent and the snapshot says "failed", the second text is returned.
      return snapshot.state.checkpoints[checkpointId].status === 'passed'
        ? '该项已按真实证据记录为通过；证据文件路径、时间和测试人已写入验收状态。'
        : '该项已按实际情况记录，没有被算作通过。';
    });
  }

  // The wrapper keeps the DOM event from arriving as the status argument of renderAcceptanceForm.
  const redraw = () => renderAcceptanceForm();
  return {
    applyLiveAcceptance,
    listeners: [
      on(accountBox, 'change', loadLiveAcceptance),
      on(elements.acceptanceCheckpoint, 'change', fillAcceptanceForm),
      on(statusSelect, 'change', redraw),
      on(attestation, 'change', redraw),
      on(tester, 'input', redraw),
      on(elements.acceptanceEvidenceButton, 'click', chooseAcceptanceEvidence),
      on(elements.acceptanceSave, 'click', saveAcceptanceCheckpoint),
    ],
  };
}
