// What a change of a field of the settings form brings with it. Only the source and the live language save at once.
import { on, type Listener } from '../../dom/listeners.ts';
import { setText, setValue } from '../../dom/update.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import type { ConnectionEditor } from '../service/connection-editor.ts';
import type { ServicePanel } from '../service/service-panel.ts';
import type { SettingsPanelPorts, SettingsPanels } from '../settings-panel-types.ts';
import type { VoicePanel } from './voice-panel.ts';

type Ports = Omit<
  SettingsPanelPorts,
  'host' | 'shell' | 'ensureVodIvezi' | 'refreshStartReadiness' | 'renderPaymentHeader'
>;

type Neighbours = Pick<
  SettingsPanels,
  | 'saveSettingsFromForm'
  | 'runSettingsMutation'
  | 'switchServiceSource'
  | 'refreshHostedCatalog'
  | 'runVoicePreview'
  | 'stopVoicePreview'
> &
  Pick<ServicePanel, 'runServiceAction' | 'renderServiceSelectors'> &
  Pick<VoicePanel, 'applyVoicePreset'> &
  Pick<ConnectionEditor, 'followProviderSelect'> & {
    /** Draws everything that depends on the form. */
    redraw(): void;
  };

export function formListeners(ports: Ports, calls: Neighbours): Listener[] {
  const { elements, messages, workbench, panels } = ports;
  const { account, live, service, settings } = ports.state;

  /** After a change that makes a running preview and a passed test worthless. */
  function invalidate(): void {
    calls.stopVoicePreview();
    calls.redraw();
    workbench.invalidatePreflight();
  }

  /** After a change of what is translated, or into which language. */
  function followTranslation(): void {
    workbench.renderLiveCorrectionAvailability();
    panels.refreshMaterials();
  }

  async function changeSource(): Promise<void> {
    // Read before anything is awaited, because the `finally` block writes the stored source back
    // into this select. A value other than "platform" counts as the seller's own keys.
    const source = elements.apiSource.value === 'platform' ? 'platform' : 'byok';
    try {
      // While locked, nothing is saved, and a pick of "byok" over a stored "platform" jumps back
      // to "platform". Otherwise the change waits its turn in the chain, and the page context is
      // captured only when that turn comes. `switchServiceSource` is not chained itself, so it may
      // be called from inside.
      if (!live.locked)
        await calls.runSettingsMutation(() => calls.switchServiceSource(source, account.capturePageContext()));
    } finally {
      // Also when the change was refused before it began.
      setValue(elements.apiSource, settings.currentSettings?.apiSource ?? 'platform');
      calls.redraw();
      panels.refreshMaterials();
    }
  }

  function changeConnectionMode(): void {
    const direct = elements.connectionMode.value === 'direct';
    invalidate();
    // An earlier result belongs to the former mode, so both lines go back to waiting for a check.
    setText(elements.proxySummary, '未检查');
    setText(elements.proxyDetail, direct ? '等待检查本机真实 API' : '等待检查企业安全代理');
  }

  function changeProvider(): void {
    // The editor follows the select first, and only then does `invalidate` redraw what depends on
    // the form.
    calls.followProviderSelect();
    invalidate();
    setText(elements.proxySummary, '未检查');
    setText(elements.providerPolicyStatus, `已选择${providerDisplayName(elements.provider.value)}；故障时提醒。`);
    followTranslation();
  }

  function changeLanguage(): void {
    invalidate();
    followTranslation();
  }

  async function saveLiveLanguage(): Promise<void> {
    // The save goes through the form, so the live choice has to be in the form's select first.
    // Setting it by script fires no `change` event, so `changeLanguage` does not run.
    setValue(elements.language, elements.liveLanguageSelect.value);
    try {
      await calls.saveSettingsFromForm(false);
    } catch (error) {
      // Takes the refused language out of the form again, so that a later save does not carry it
      // along. The error goes on to `runServiceAction`, which never rejects.
      setValue(elements.language, settings.loaded.targetLanguage);
      throw error;
    }
  }

  async function changeLiveLanguage(): Promise<void> {
    // During a session or another service action nothing is saved; the selectors are only drawn
    // again.
    if (live.runningOrStarting || service.busy) calls.renderServiceSelectors();
    else await calls.runServiceAction(saveLiveLanguage);
  }

  function changeStyle(): void {
    // `followTranslation` is left out, since the style changes neither the text nor its language.
    invalidate();
    messages.showWorkbenchMessage('声音风格已选择；它只决定怎么说，不会自动改变翻译文字。保存或开始同传后生效。');
  }

  function changeVoice(): void {
    // Unlike a change of style, this leaves a passed preflight standing.
    calls.stopVoicePreview();
    calls.redraw();
    workbench.renderSetupGuide();
  }

  function changeVoicePreset(): void {
    // The preset has to be applied before the redraw in `changeVoice`. That is called by hand
    // because values set by script fire no `change` event.
    calls.applyVoicePreset();
    changeVoice();
  }

  function changeOutputMode(): void {
    // Does what `invalidate` does, except that a running preview plays on.
    calls.redraw();
    workbench.invalidatePreflight();
    followTranslation();
  }

  // The source has a failure text of its own because `changeSource` has no `catch` and can reject.
  // The catalog refresh and the live language end in calls that never reject. Each output mode
  // radio needs its own listener, but a choice runs the handler once, as only the newly checked
  // radio fires `change`.
  return [
    on(elements.apiSource, 'change', changeSource, '无法更新接口来源'),
    on(elements.hostedRoute, 'change', calls.redraw),
    on(elements.hostedRefresh, 'click', () => calls.refreshHostedCatalog()),
    on(elements.connectionMode, 'change', changeConnectionMode),
    on(elements.proxy, 'input', () => workbench.invalidatePreflight()),
    on(elements.provider, 'change', changeProvider),
    on(elements.language, 'change', changeLanguage),
    on(elements.liveLanguageSelect, 'change', changeLiveLanguage),
    on(elements.presenterStyle, 'change', changeStyle),
    on(elements.voice, 'change', changeVoice),
    on(elements.voicePreset, 'change', changeVoicePreset),
    on(elements.voicePreview, 'click', () => calls.runVoicePreview()),
    ...elements.outputModeChoices.map((radio) => on(radio, 'change', changeOutputMode)),
  ];
}
