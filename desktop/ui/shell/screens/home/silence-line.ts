// Says before a start that the viewers will hear no translation, with the button that changes it.
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { setHidden, setText } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import { shellBanner } from '../../widgets/blocks.ts';
import type { Silence } from './home-view.ts';

export function createSilenceLine({ facade, go, run }: ShellViewContext) {
  let speakable = false;
  const mend = () => (speakable ? void run('voice-output', facade.enableVoiceOutput) : go('settings', 'translation'));
  const action = withFocusKey(shellButton(null, mend, 'text'), 'home-silence');
  const element = shellBanner('', 'warning', action);
  return {
    element,
    draw(silence: Silence | null, locked: boolean): void {
      setHidden(element, !silence);
      if (!silence) return;
      speakable = silence.speakable;
      setText(element.querySelector('p')!, silence.text);
      setText(action, speakable ? SHELL_TEXT.enableVoice : '去设置');
      setDisabled(action, locked);
    },
  };
}
