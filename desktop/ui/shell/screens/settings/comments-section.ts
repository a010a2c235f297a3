// The translation of the viewers' comments, and the channel from which they are read.
import { shellField, shellInput } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellTextElement } from '../../../dom/shell-element.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { shellBanner } from '../../widgets/blocks.ts';
import { note, rowCard, section } from '../../widgets/setting-rows.ts';
import { createSettingSwitch, type SwitchedSetting } from '../../widgets/setting-switch.ts';

/** This screen has a field only for the account. */
const WITH_HELP = '密钥和登录凭证请联系客服协助填写；暂时不用，可以先关闭公屏翻译。';

export function renderCommentsSection(context: ShellViewContext): Screen {
  const { facade, getSnapshot, run } = context;
  const { locked, publicChat } = getSnapshot();
  const disabled = locked || !publicChat.available;
  const handle = Object.assign(shellInput(SHELL_TEXT.chatHandleHelp, publicChat.handle), { disabled });
  const setting: SwitchedSetting = {
    key: 'public-chat',
    read: (snapshot) => snapshot.publicChat.enabled,
    save: (_, on) => facade.setPublicChat(on, handle.value.trim()),
  };
  const { element: toggle } = createSettingSwitch(context, SHELL_TEXT.publicChat, setting, disabled);
  const box = toggle.querySelector('input')!;
  // Each of the two is changed while the other is still being saved. So the keys differ, or the second change would be
  // ignored; and the switch counts as it stands, since the snapshot does not know of the tap yet and would undo it.
  handle.addEventListener('change', () => void run('chat-handle', () => setting.save(facade, box.checked)));
  const element = section(
    SHELL_TEXT.publicChat,
    note(SHELL_TEXT.chatHint),
    !publicChat.available && shellBanner(SHELL_TEXT.chatUnavailable, 'info'),
    publicChat.problem && shellBanner(`${publicChat.problem}。${publicChat.handle && WITH_HELP}`),
    rowCard(toggle, shellField(SHELL_TEXT.chatHandle, withFocusKey(handle, 'chat-handle'))),
    publicChat.connected
      ? shellTextElement('p', SHELL_TEXT.connected, 'tf-tag tf-tag--good')
      : shellTextElement('p', SHELL_TEXT.disconnected, 'tf-tag'),
  );
  let saved = publicChat.handle;

  /** The switch may have been saved first, and this screen was then built without the new account. */
  function update(next: ShellSnapshot): void {
    if (next.publicChat.handle === saved) return;
    saved = next.publicChat.handle;
    if (handle !== document.activeElement) handle.value = saved;
  }

  return { element, update };
}
