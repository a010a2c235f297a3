// Runs in a test's page: the settings panels, started as the window starts them, under a workbench that only takes notes.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import { attachListeners, on } from '../../dom/listeners.ts';
import { setOptions } from '../../dom/update.ts';
import { createUiElements } from '../../state/elements/ui-elements.ts';
import { createMessageLine } from '../../state/message-line.ts';
import { createRendererState } from '../../state/renderer-state.ts';
import { createSettingsPanels } from '../create-settings-panels.ts';

/**
 * Wires the panels and listeners first, then fills them from the bootstrap reply, and returns once
 * the audio devices have been read.
 */
export async function startSettingsPanels({ bridge: host }: { readonly bridge: HostBridge }) {
  const elements = createUiElements();
  const state = createRendererState();
  const messages = createMessageLine(elements);
  // A test may set `chatConsent` to false later, because `ensureVodIvezi` reads it on each call.
  // `readiness` collects the arguments of every `setReadiness` call.
  const notes = { chatConsent: true, readiness: [] as unknown[][] };
  const nothing = () => {};
  const later = async () => {};
  // Just these three fields count. Saving a new target language changes the text and so forgets
  // the probe; saving another voice alone does not.
  const fingerprint = ({ provider, targetLanguage, outputMode }: Settings) =>
    `${provider} ${targetLanguage} ${outputMode}`;

  const panels = createSettingsPanels({
    host,
    elements,
    state,
    messages,
    workbench: {
      setReadiness: (...values) => void notes.readiness.push(values),
      readinessProblem: () => null,
      renderReadinessMembership: nothing,
      renderSetupGuide: nothing,
      renderLiveCorrectionAvailability: nothing,
      renderStartControls: nothing,
      // Does real work, unlike its neighbours, so tests can see in `state` that a save discarded
      // the probe.
      invalidatePreflight: () => state.probe.forget(),
      preflightFingerprint: fingerprint,
      showSettingsSection: () => true,
      showWorkspace: nothing,
      forgetLastSession: nothing,
      requestStop: later,
      showSubtitleOverlay: later,
    },
    panels: {
      renderReplyComposer: nothing,
      isEditingMemoryEntry: () => false,
      refreshMaterials: nothing,
      resetSupportReport: nothing,
      forgetTypedChatKeys: nothing,
    },
    shell: { selectTranslationService: later, notifyShell: nothing },
    ensureVodIvezi: async () => notes.chatConsent,
    renderPaymentHeader: nothing,
    refreshStartReadiness: nothing,
  });
  // The failure of a save is shown by the save itself.
  const save = on(elements.save, 'click', () => panels.saveSettingsFromForm().catch(nothing));
  attachListeners([...panels.listeners, save], messages.showFailure);
  // Registered before the bootstrap request, so a change pushed during the wait has a listener.
  host.onSettingsChanged(panels.followSettings);

  const reply = await host.getBootstrap();
  // Kept first, because drawing the voices and the presenter style reads the reply from the state.
  state.startup.keepBootstrapReply(reply);
  elements.stylePanel.classList.remove('hidden');
  // A select cannot take a value for which it has no option, so the styles are filled in before
  // the settings are applied.
  setOptions(elements.presenterStyle, reply.styleCatalog.presenterStyles);
  state.account.keepSnapshot(reply.membership);
  panels.applySettings(reply.settings);
  panels.applyApiConnections(reply.apiConnections);
  panels.applyPresenterProfiles(reply.presenterProfiles);
  panels.applyCredentialStatuses(reply.credentialStatuses);
  await panels.refreshAudioDevices(false);
  return { panels, state, notes };
}
