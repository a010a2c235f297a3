// The window's one materials panel, and the context that it reads from the state and the settings form.
import { selectedOutputMode } from '../../state/form-readers.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import type { MaterialsContext } from './materials-view.ts';
import { createTranslationMaterialsPanel, type TranslationMaterialsPanel } from './translation-materials-panel.ts';

type Ports = Pick<PanelPorts, 'host'> &
  PanelPort<'elements', 'translationMaterialsPanel' | 'language' | 'provider' | 'outputModeChoices'> &
  PanelPort<'state', 'account' | 'live' | 'stores'>;

/**
 * The panel is not built until `startMaterialsPanel` is called, so the form and the state need not
 * be ready before that.
 */
export function createWindowMaterials({ host, elements, state: { account, live, stores } }: Ports) {
  let panel: TranslationMaterialsPanel | null = null;

  // The settings of an active session go before the form, so a change in the form does not switch
  // the view during a session. The account key joins the generation and the sign-in, as in
  // `0:true`; signing out alone therefore changes it and empties the list.
  function getContext(): MaterialsContext {
    const session = live.activeSessionSettings;
    // A membership state that has not arrived yet counts as signed out.
    const authenticated = account.membershipState?.authenticated === true;
    const outputMode = session?.outputMode ?? selectedOutputMode(elements);
    return {
      targetLanguage: session?.targetLanguage ?? elements.language.value,
      provider: outputMode === 'original' ? 'disabled' : (session?.provider ?? elements.provider.value),
      locked: live.runningOrStarting || !authenticated,
      authenticated,
      enabled: stores.currentMemory?.enabled === true,
      accountKey: `${account.materialsAccountGeneration}:${authenticated}`,
      submitted: live.liveRunning && live.materialsContextSubmitted,
      includedCount: live.sessionMemoryContext?.translationMaterials?.includedCount ?? 0,
    };
  }

  return {
    startMaterialsPanel(): void {
      panel = createTranslationMaterialsPanel({ root: elements.translationMaterialsPanel, host, getContext });
      // A new panel is unsettled, so this first refresh reads the list from the host.
      panel.refresh();
    },
    // Does nothing before the panel has been started.
    refreshMaterials: () => panel?.refresh(),
  };
}
