// What the audience gets: the language, the voice, the subtitles and the translated chat.
import { subtitleLookOf } from '../../../src/shared/host/overlay.ts';
import { setValue } from '../../dom/update.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import type { SubtitleStyle } from '../snapshot/shell-snapshot.ts';
import { requireChoice, type ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

const NO_SUCH_VOICE = '请选择可用声音。';

export function voiceControl({ elements, state, messages, account, reader, getSnapshot }: ControlPorts) {
  const { settings } = state;

  /** Through the form, because its save knows whether the voice belongs into the settings or into a connection. */
  async function saveOwnVoice(id: string): Promise<void> {
    setValue(elements.voice, id);
    try {
      await account.saveSettingsFromForm(false);
    } catch (error) {
      // The snapshot reads the select, and must not show a voice that was not saved.
      account.applySettings(settings.loaded);
      throw error;
    }
  }

  return {
    async setLanguage(code) {
      requireChoice(getSnapshot().languages, code, '请选择可用的有声翻译方向。');
      await account.saveSettingsPatch({ targetLanguage: code, sourceLanguage: code === 'zh' ? 'en' : 'zh' });
    },
    async setVoice(id) {
      requireChoice(getSnapshot().voices, id, NO_SUCH_VOICE);
      if (account.usesProviderNativeVoice()) return account.saveSettingsPatch({ nativeVoice: id });
      if (settings.loaded.apiSource === 'byok') return account.runSettingsMutation(() => saveOwnVoice(id));
      await account.saveSettingsPatch({ voice: id });
      setValue(elements.hostedVoice, id);
    },
    async previewVoice(id) {
      if (!reader.voicePreviewAllowed()) throw new Error('当前声音暂不支持单独试听。');
      // The sample goes where the translation does, and the seller would take the silence for a broken button.
      if (getSnapshot().output.isVirtual) messages.showWorkbenchMessage(LIVE_NOTICES.previewUnheard, 'warning');
      const failure = await account.runVoicePreview(id);
      if (failure) throw new Error(failure);
    },
    setLiveCommercePhrases: (liveCommercePhrases) => account.saveSettingsPatch({ liveCommercePhrases }),
    async setPublicChat(enabled, channel) {
      if (!getSnapshot().publicChat.available) throw new Error('公屏翻译即将开放。');
      const isOn = settings.loaded.publicChat.enabled;
      // Only for the switch: the service answers late, and a new account would then undo a tap that turns it off.
      if (enabled && !isOn && !(await account.complianceCenter.ensureVodIvezi())) return;
      const saved = settings.loaded.publicChat;
      const publicChat = { ...saved, enabled, autoReplyEnabled: false, channel: channel ?? saved.channel };
      await account.saveSettingsPatch({ publicChat });
    },
  } satisfies Partial<ShellControl>;
}

export function subtitleControl({ host, state, account, workbench }: ControlPorts) {
  const { settings, live } = state;

  async function styleDuringSession({ clickThrough, ...others }: Partial<SubtitleStyle>): Promise<void> {
    if (Object.keys(others).length > 0) throw new Error('本场可开关字幕窗或鼠标穿透；其他样式请停止后修改。');
    if (clickThrough === undefined) return;
    const { enabled } = await host.setOverlayClickThrough(clickThrough);
    settings.patch({ overlayClickThrough: enabled });
    workbench.renderClickThrough();
  }

  async function saveStyle({ fontSize, position, displayMode, clickThrough }: Partial<SubtitleStyle>): Promise<void> {
    await account.saveSettingsPatch({
      ...(fontSize !== undefined && { subtitleFontSize: fontSize }),
      ...(position && { subtitlePosition: position }),
      ...(displayMode && { subtitleDisplayMode: displayMode }),
      ...(clickThrough !== undefined && { overlayClickThrough: clickThrough }),
    });
    if (clickThrough !== undefined) await host.setOverlayClickThrough(clickThrough);
    // An empty subtitle, so that the overlay takes the new style at once.
    await host.updateOverlay({ active: false, source: '', translation: '', ...subtitleLookOf(settings.loaded) });
  }

  return {
    setSubtitleStyle: (style) => (live.runningOrStarting ? styleDuringSession(style) : saveStyle(style)),
    showOverlay: () => workbench.showSubtitleOverlay(),
    hideOverlay: () => workbench.hideSubtitleOverlay(),
  } satisfies Partial<ShellControl>;
}
