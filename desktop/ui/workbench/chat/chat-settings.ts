// The chat's section of the settings: its credentials, its check before a stream, and its lock during one.
import { errorMessage } from '../../../src/shared/errors.ts';
import type {
  PublicChatPreflightResult,
  PublicChatStatus,
} from '../../../src/shared/public-chat/public-chat-status.ts';
import { plainIdentifier, visibleText } from '../../../src/shared/text.ts';
import { setDisabled, type Control } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { setText, setValue } from '../../dom/update.ts';
import { CHAT_NOT_AGREED } from '../../messages/workbench-refusals.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import { writeStatusLine } from './chat-status.ts';
import { preflightResultLine, type StatusLine } from './status-view.ts';

export type ChatSettingsPorts = Pick<PanelPorts, 'elements' | 'actions'> &
  PanelPort<'host', 'saveCredentials' | 'removeCredentials' | 'probePublicChat'> &
  PanelPort<'state', 'live' | 'service'> &
  PanelPort<'messages', 'showWorkbenchMessage'> &
  PanelPort<'account', 'complianceCenter' | 'applyCredentialStatuses' | 'saveSettingsFromForm'>;

const REPLACES_SAVED = '检查会先用刚填的公屏凭证替换原来保存的，替换后不能恢复。原来的凭证已经失效时，可以放心继续。';

/** Returns the function that gives the line back its present text and mark. */
function rememberLine(line: HTMLElement): () => void {
  // Copied as plain strings at the moment of the call, so later writes to the line cannot change
  // what is given back.
  const before = { text: line.textContent, state: line.getAttribute('data-state') };
  return () => writeStatusLine(line, before);
}

export function createChatSettings(ports: ChatSettingsPorts & { applyPublicChatStatus(chat: PublicChatStatus): void }) {
  const { host, elements, state, messages, account, actions } = ports;
  const { publicChatApiKey: apiKey, publicChatSessionCookie: sessionCookie } = elements;
  const { publicChatSaveCredentials: save, publicChatRemoveCredentials: remove, publicChatProbe: probe } = elements;
  // Collected once, when the panel is built: an input or button added to it later would stay
  // outside the lock.
  const controls = Array.from(elements.publicChatConfigPanel.querySelectorAll<Control>('input, button'));
  const lines = [elements.publicChatLiveStatus, elements.publicChatPreflightResult];

  // Runs again with every applied chat status, through the panel's lockPublicChatConfig. The
  // provider field stays disabled whatever the state, and the remove button also needs saved
  // credentials.
  function lockFields(): void {
    const locked = state.live.runningOrStarting;
    // Undefined while the credential statuses are not known, which counts as nothing saved and
    // leaves the remove button disabled.
    const saved = state.service.currentCredentialStatuses?.vodivezi?.configured;
    for (const control of controls)
      setDisabled(control, locked || control === elements.publicChatProvider || (control === remove && !saved));
  }

  // Hands the content back so that checkChat can repeat the same words and state in its message.
  function showOnBothLines(content: StatusLine): StatusLine {
    for (const line of lines) writeStatusLine(line, content);
    return content;
  }

  const showPublicChatPreflightResult = (result: PublicChatPreflightResult) =>
    showOnBothLines(preflightResultLine(result));

  function forgetTypedChatKeys(): void {
    for (const field of [apiKey, sessionCookie]) setValue(field, '');
  }

  /** Returns false when the seller declines the consent. */
  async function saveCredentials(): Promise<boolean> {
    // Consent comes before the keys leave the form. A decline returns here, with the typed text
    // and the saved credentials as they were.
    if (!(await account.complianceCenter.ensureVodIvezi())) return false;
    const typed = { apiKey: plainIdentifier(apiKey.value), sessionCookie: visibleText(sessionCookie.value) };
    // The fields are emptied after the host has saved. If it rejects, the typed keys stay for
    // another attempt.
    account.applyCredentialStatuses({ vodivezi: await host.saveCredentials('vodivezi', typed) });
    forgetTypedChatKeys();
    return true;
  }

  // One filled field is enough; spaces alone count as nothing typed.
  const holdsTypedKeys = () => Boolean(apiKey.value.trim() || sessionCookie.value.trim());

  /** For every way to save that takes the whole form along. */
  async function saveTypedChatKeys(): Promise<void> {
    // With empty fields this asks for no consent and leaves the saved credentials alone. A decline
    // must throw, because a caller such as checkChat would otherwise go on with the earlier
    // credentials.
    if (holdsTypedKeys() && !(await saveCredentials())) throw new Error(CHAT_NOT_AGREED);
  }

  const saveFromButton = () =>
    actions.runAction({ controls: save, failureText: '公屏凭证保存失败' }, async () =>
      (await saveCredentials()) ? '公屏接口密钥和 TikTok 登录会话已由当前 Windows 账户加密保存。' : undefined,
    );

  function removeVodIveziCredentials(): Promise<void> {
    return actions.runAction({ controls: remove, failureText: '无法删除公屏连接凭证' }, async () => {
      if (!(await askConfirmation('确定删除这台电脑上保存的公屏接口密钥和 TikTok 登录会话吗？'))) return undefined;
      account.applyCredentialStatuses({ vodivezi: await host.removeCredentials('vodivezi') });
      return '本机公屏连接凭证已删除。';
    });
  }

  async function checkChat(): Promise<void> {
    const saved = state.service.currentCredentialStatuses?.vodivezi?.configured;
    // Asked when typed keys would overwrite saved ones, and before either line changes, so a
    // refusal has nothing to restore.
    if (saved && holdsTypedKeys() && !(await askConfirmation(REPLACES_SAVED))) return;
    // Must come before the next write, or the remembered text would be the notice of the check
    // itself.
    const restoreLines = lines.map(rememberLine);
    showOnBothLines({ text: '正在检查公屏文字翻译与服务授权…', state: null });
    setText(elements.publicChatPreflightResult, '正在检查，不会公开发送评论…');
    // saveTypedChatKeys skips the consent when nothing was typed, and throws on a decline. Here a
    // decline is no failure: both lines get back what they said before.
    if (!(await account.complianceCenter.ensureVodIvezi())) {
      for (const restore of restoreLines) restore();
      return;
    }
    // The probe takes no arguments, so the typed keys and the form must be saved before it. A
    // rejection in any of these steps ends the check.
    await saveTypedChatKeys();
    await account.saveSettingsFromForm(false);
    const result = await host.probePublicChat();
    // The status comes first because applying it writes the live status line too. In the other
    // order the result of the check would be lost from that line.
    ports.applyPublicChatStatus(result.status);
    const shown = showPublicChatPreflightResult(result);
    messages.showWorkbenchMessage(shown.text, shown.state === 'error' ? 'error' : 'normal');
  }

  function probePublicChatFromPanel(): Promise<void> {
    const failureText = '公屏连接检查失败';
    return actions.runAction({ controls: probe, failureText }, () =>
      checkChat().catch((error: unknown) => {
        // Without this, both lines would go on saying that the check is running. The error is
        // thrown on so that runAction sees the failure as well.
        showOnBothLines({ text: errorMessage(error) || failureText, state: 'error' });
        throw error;
      }),
    );
  }

  return {
    lockFields,
    saveTypedChatKeys,
    forgetTypedChatKeys,
    showPublicChatPreflightResult,
    listeners: [
      on(save, 'click', saveFromButton),
      on(remove, 'click', removeVodIveziCredentials),
      on(probe, 'click', probePublicChatFromPanel),
    ],
  };
}
