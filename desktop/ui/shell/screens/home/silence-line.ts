// Says before a start that the viewers will hear no translation, with the button that changes it.
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { setHidden, setText } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import { shellBanner } from '../../widgets/blocks.ts';
import type { Silence } from './home-view.ts';

/**
 * The record type demands a label for each remedy, so a new one cannot be added to `Silence`
 * without a text for its button.
 */
const LABELS: Readonly<Record<Silence['remedy'], string>> = {
  subtitles: SHELL_TEXT.openSubtitle,
  voice: SHELL_TEXT.enableVoice,
  service: '去设置',
};

export function createSilenceLine({ facade, go, run }: ShellViewContext) {
  // Shared by `draw` and the button. The button is made once and looks the remedy up at the press,
  // so it does what its label said at the last draw.
  let remedy: Silence['remedy'] = 'voice';
  const remedies: Readonly<Record<Silence['remedy'], () => unknown>> = {
    subtitles: () => run('overlay', facade.showOverlay),
    voice: () => run('voice-output', facade.enableVoiceOutput),
    service: () => go('settings', 'translation'),
  };
  const action = withFocusKey(
    shellButton(null, () => void remedies[remedy](), 'text'),
    'home-silence',
  );
  const element = shellBanner('', 'warning', action);
  return {
    element,
    draw(silence: Silence | null, locked: boolean): void {
      setHidden(element, !silence);
      // The old text and remedy stay in the hidden banner; the next silence overwrites both before
      // anyone can press.
      if (!silence) return;
      remedy = silence.remedy;
      setText(element.querySelector('p')!, silence.text);
      setText(action, LABELS[remedy]);
      setDisabled(action, locked);
    },
  };
}
