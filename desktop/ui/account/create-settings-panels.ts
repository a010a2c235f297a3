// Puts the panels of the settings form, the services and the devices together.
import { createDevicePanel } from './devices/device-panel.ts';
import { createConnectionEditor } from './service/connection-editor.ts';
import { createConnections } from './service/connections.ts';
import { createHostedCatalog } from './service/hosted-catalog.ts';
import { createServicePanel } from './service/service-panel.ts';
import { createServiceProbe } from './service/service-probe.ts';
import { createServiceReaders } from './service/service-readers.ts';
import type { SettingsPanelPorts, SettingsPanels } from './settings-panel-types.ts';
import { createContextMemoryPanel } from './settings/context-memory-panel.ts';
import { formListeners } from './settings/form-listeners.ts';
import { createLanguagePanel } from './settings/language-panel.ts';
import { createPresenterProfiles } from './settings/presenter-profiles.ts';
import { createSettingsForm } from './settings/settings-form.ts';
import { createSettingsMutations } from './settings/settings-mutations.ts';
import { createSettingsSave } from './settings/settings-save.ts';
import { createVoicePanel } from './settings/voice-panel.ts';
import { createVoicePreview } from './settings/voice-preview.ts';

/**
 * The order of these constants matters, since each panel takes earlier ones as arguments.
 * `redraw`, `drawService` and `renderOtherLocks` are hoisted, so they can be handed over early,
 * but they use constants that are set further down. A panel may therefore keep them and must not
 * call them while it is being created, or the access throws a ReferenceError.
 */
export function createSettingsPanels(ports: SettingsPanelPorts): SettingsPanels {
  const readers = createServiceReaders(ports);
  const editor = createConnectionEditor(ports, readers);
  const languages = createLanguagePanel(ports, readers);
  const voices = createVoicePanel(ports, readers);
  const contextMemory = createContextMemoryPanel(ports);
  const panel = createServicePanel(ports, { readers, editor, renderOtherLocks });
  const catalog = createHostedCatalog(ports, redraw);
  const connections = createConnections(ports, { readers, editor, panel, redraw });
  // The form gets `drawService` and not `redraw`, because `redraw` begins by calling back into the
  // form with `followService`.
  const form = createSettingsForm(ports, { readers, editor, languages, voices, redraw: drawService });
  const save = createSettingsSave(ports, { form, readers, editor, connections, voices });
  // `collectSettings` is passed without its object, so it must not depend on `this`.
  const preview = createVoicePreview(ports, readers, form.collectSettings);
  const profiles = createPresenterProfiles(ports, form);

  // The connections come after the editor: their `fillConnectionEditor` also draws.
  const calls = {
    ...readers,
    ...editor,
    ...languages,
    ...panel,
    ...catalog,
    ...connections,
    ...form,
    ...save,
    ...preview,
  };
  // Created after `calls`, because it needs the methods of nearly all panels together. What it
  // returns is not part of `calls`, so the devices and the form listeners receive it separately.
  const mutations = createSettingsMutations(ports, { ...calls, redraw });
  const probe = createServiceProbe(ports, calls);
  const devices = createDevicePanel(ports, { ...mutations, ...preview });

  /** Source, provider, language, route and voice each limit the next, so they are drawn together, in this order. */
  function redraw(): void {
    form.followService();
    drawService();
  }

  function drawService(): void {
    panel.renderServiceSource();
    voices.renderVoicePresetSelect();
    voices.renderPresenterStyle();
    devices.renderOutput();
    // Leads out of this folder half: in `createAccountPanels` this port calls `member`, which is
    // created only after these panels. That is a second reason why nothing may be drawn during the
    // construction.
    ports.renderPaymentHeader();
  }

  // Handed to the service panel, which can thus refresh the controls of two panels that it doesn't
  // know.
  function renderOtherLocks(): void {
    voices.renderPreviewButton();
    contextMemory.renderContextMemoryControls();
  }

  // In a spread the later entry wins, so two panels that return a method of the same name would
  // silently hide one another. `voices` is not spread here; its methods go to the form listeners
  // only.
  return {
    ...calls,
    ...mutations,
    ...contextMemory,
    ...profiles,
    ...devices,
    // Null while no connection is being edited.
    editedConnectionId: () => editor.editedConnection()?.id ?? null,
    resetServicePanels(): void {
      preview.stopVoicePreview();
      editor.fillConnectionEditor(null);
      catalog.forgetStatus();
      // Comes last, so that the draw shows the emptied editor and the forgotten catalog status,
      // not the state before the reset.
      redraw();
    },
    listeners: [
      ...formListeners(ports, { ...calls, ...voices, ...mutations, redraw }),
      ...[connections, probe, contextMemory, profiles, devices].flatMap(({ listeners }) => listeners),
    ],
  };
}
