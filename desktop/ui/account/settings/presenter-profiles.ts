// The presenter profiles: named copies of the settings, without any key.
import type { PresenterProfileSnapshot } from '../../../src/shared/host/settings.ts';
import { setDisabled, whileBusy } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { setOptions, setValue } from '../../dom/update.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import type { SettingsForm } from './settings-form.ts';

type Ports = Pick<SettingsPanelPorts, 'host' | 'elements' | 'state' | 'messages' | 'workbench'>;

export function createPresenterProfiles({ host, elements, state, messages, workbench }: Ports, form: SettingsForm) {
  const { presenterProfileSelect: select, presenterProfileName: nameInput } = elements;
  const buttons = [elements.presenterProfileSave, elements.presenterProfileApply, elements.presenterProfileRemove];
  let profiles: PresenterProfileSnapshot['profiles'] = [];

  // Looked up afresh at each call. With the '' entry for a new profile selected there is no match,
  // and the result is undefined.
  const chosenProfile = () => profiles.find(({ id }) => id === select.value);

  // The default is read at the time of the call, so a redraw without an argument keeps the current
  // selection.
  function renderPresenterProfiles(chosenId = select.value): void {
    const locked = state.live.runningOrStarting;
    setOptions(
      select,
      [{ id: '', label: '新方案' }, ...profiles.map(({ id, name }) => ({ id, label: name }))],
      chosenId,
    );
    for (const control of [select, nameInput, elements.presenterProfileSave]) setDisabled(control, locked);
    // Must come after setOptions, because chosenProfile reads the select that was just refilled.
    for (const button of [elements.presenterProfileApply, elements.presenterProfileRemove])
      setDisabled(button, locked || !chosenProfile());
  }

  function applyPresenterProfiles(snapshot: PresenterProfileSnapshot, chosenId?: string): void {
    profiles = snapshot.profiles;
    renderPresenterProfiles(chosenId);
  }

  function showChosenProfile(): void {
    setValue(nameInput, chosenProfile()?.name ?? '');
    renderPresenterProfiles();
  }

  async function save(): Promise<void> {
    // Without a chosen profile the id is undefined. The reply then names the stored profile, and
    // selecting its id makes a second save send that id instead of none.
    const request = { id: chosenProfile()?.id, name: nameInput.value, settings: form.collectSettings() };
    const { profile, snapshot } = await host.savePresenterProfile(request);
    applyPresenterProfiles(snapshot, profile.id);
    messages.showWorkbenchMessage(`主播方案“${profile.name}”已保存。`, 'success');
  }

  async function apply(): Promise<void> {
    // Held from before the question, so the request and the message concern the profile that was
    // named in it, even if the selection changes while the question is open.
    const chosen = chosenProfile();
    if (!chosen || !(await askConfirmation(`用主播方案“${chosen.name}”替换当前设置吗？`))) return;
    const { snapshot, settings } = await host.applyPresenterProfile({ id: chosen.id, confirmed: true });
    applyPresenterProfiles(snapshot);
    // Replaces the form as a whole: unsaved edits go, and the profile's language and output mode
    // become what the seller wanted.
    form.chooseSettings(settings);
    workbench.invalidatePreflight();
    messages.showWorkbenchMessage(`已切换到主播方案“${chosen.name}”。`, 'success');
  }

  async function remove(): Promise<void> {
    const chosen = chosenProfile();
    if (!chosen || !(await askConfirmation(`确定删除主播方案“${chosen.name}”吗？`))) return;
    applyPresenterProfiles((await host.removePresenterProfile({ id: chosen.id, confirmed: true })).snapshot);
    // The name field still holds the removed profile's name. This refills it from what is selected
    // now, or empties it.
    showChosenProfile();
    messages.showWorkbenchMessage(`主播方案“${chosen.name}”已删除。`, 'success');
  }

  // The caller gets the listeners that are already attached, next to the two functions for new
  // snapshots and redraws.
  return {
    applyPresenterProfiles,
    renderPresenterProfiles,
    listeners: [
      on(select, 'change', showChosenProfile),
      on(elements.presenterProfileSave, 'click', () => whileBusy(buttons, save)),
      on(elements.presenterProfileApply, 'click', () => whileBusy(buttons, apply)),
      on(elements.presenterProfileRemove, 'click', () => whileBusy(buttons, remove)),
    ],
  };
}
