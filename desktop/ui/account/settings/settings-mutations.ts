// Changes of the settings from the shell, the source switch and the routing wizard. They run one at a time.
import { SerialQueue } from '../../../src/shared/async.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import { setValue } from '../../dom/update.ts';
import type { PageContext } from '../../state/records/account-record.ts';
import type { ConnectionEditor } from '../service/connection-editor.ts';
import type { ServicePanel } from '../service/service-panel.ts';
import type { SettingsMutations, SettingsPanelPorts, SettingsPanels } from '../settings-panel-types.ts';
import type { SettingsForm } from './settings-form.ts';

type Ports = Pick<SettingsPanelPorts, 'host' | 'elements' | 'state' | 'workbench' | 'renderPaymentHeader'>;

type Neighbours = Pick<ServicePanel, 'whileSwitching'> &
  Pick<ConnectionEditor, 'holdsTypedText'> &
  Pick<
    SettingsPanels,
    | 'saveSettingsFromForm'
    | 'resolvedApiConnections'
    | 'fillConnectionEditor'
    | 'refreshHostedCatalog'
    | 'stopVoicePreview'
  > &
  Pick<SettingsForm, 'beginSave' | 'keepForm'> & {
    /** Draws everything that depends on the source. */
    redraw(): void;
  };

export function createSettingsMutations(ports: Ports, calls: Neighbours): SettingsMutations {
  const { host, elements, workbench } = ports;
  const { account, settings, service, live } = ports.state;
  const queue = new SerialQueue();
  let last = { change: Promise.resolve(), context: account.capturePageContext() };

  function runSettingsMutation(change: () => Promise<unknown>): Promise<void> {
    const context = account.capturePageContext();
    const done = queue.run(async () => {
      if (live.locked) throw new Error('请先停止本场，再修改设置。');
      account.requireCurrent(context);
      await change();
      account.requireCurrent(context);
    });
    // The caller gets the failure. The kept promise must not count as an unhandled one.
    done.catch(() => {});
    last = { change: done, context };
    return done;
  }

  /**
   * A failed change refuses one start, whose seller may believe that it was made. The next press starts with what the
   * window shows. What failed before this sign-in refuses none.
   */
  async function settingsMutationChain(): Promise<void> {
    const awaited = last;
    const sameAccount = account.isAccountUnchanged(awaited.context);
    try {
      await awaited.change;
    } catch (error) {
      if (last === awaited) last = { ...awaited, change: Promise.resolve() };
      if (sameAccount) throw error;
    }
    // The seller has chosen something else meanwhile. The start saves the whole form, and would write over it.
    if (last !== awaited) await settingsMutationChain();
  }

  async function saveSettingsPatchInContext(patch: Partial<Settings>, context: PageContext): Promise<Settings> {
    account.requireCurrent(context);
    const saving = calls.beginSave(patch);
    const stored = await host.saveSettings({ ...settings.loaded, ...patch, ...saving.choice() });
    account.requireCurrent(context);
    saving.apply(stored);
    workbench.invalidatePreflight();
    return stored;
  }

  function saveSettingsPatch(patch: Partial<Settings>): Promise<void> {
    return runSettingsMutation(() => {
      const { apiSource, provider: saved } = settings.loaded;
      const connection = apiSource === 'platform' ? null : calls.resolvedApiConnections().translation;
      const kept = { provider: connection?.provider ?? saved, apiSource };
      return saveSettingsPatchInContext({ ...patch, ...kept }, account.capturePageContext());
    });
  }

  /** Saves the form with what `change` has put into it. After a failure the form is as it was. */
  async function saveChangedForm(
    change: () => void,
    context: PageContext,
    complete?: (stored: Settings) => Promise<void>,
  ): Promise<void> {
    account.requireCurrent(context);
    const takeBack = calls.keepForm();
    change();
    calls.stopVoicePreview();
    calls.redraw();
    try {
      const stored = await calls.saveSettingsFromForm(false);
      account.requireCurrent(context);
      await complete?.(stored);
    } catch (error) {
      if (account.isPageContextCurrent(context)) takeBack();
      throw error;
    }
  }

  function showSource(source: Settings['apiSource']): void {
    setValue(elements.apiSource, source);
    if (settings.loaded.apiSource === 'platform' && source === 'byok') {
      setValue(elements.proxy, settings.loaded.proxyBaseUrl);
      if (!calls.holdsTypedText()) calls.fillConnectionEditor(calls.resolvedApiConnections().translation);
    }
  }

  function switchServiceSource(source: Settings['apiSource'], context: PageContext): Promise<void> {
    return saveChangedForm(
      () => showSource(source),
      context,
      async (stored) => {
        if (stored.apiSource !== source) throw new Error('服务来源未保存，请重试。');
        if (source === 'platform') await calls.refreshHostedCatalog();
        account.requireCurrent(context);
        // The source is not part of the fingerprint, so the save has left the former source's verdict on the card.
        workbench.invalidatePreflight();
        ports.renderPaymentHeader();
        service.setUnsavedServiceAccount(null);
      },
    );
  }

  return {
    runSettingsMutation,
    settingsMutationChain,
    saveSettingsPatch,
    saveSettingsPatchInContext,
    switchServiceSource: (source, context) => calls.whileSwitching(() => switchServiceSource(source, context)),
    switchProvider: (provider, context) => saveChangedForm(() => setValue(elements.provider, provider), context),
  };
}
