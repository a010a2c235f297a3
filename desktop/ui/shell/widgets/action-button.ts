// A button whose action runs through the frame, so that a second click is ignored and a failure is reported.
import { shellButton, type ButtonVariant } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import type { ShellViewContext } from '../frame/screen.ts';

/** `key` is the run key, and also the focus key. */
export function actionButton(
  { run }: Pick<ShellViewContext, 'run'>,
  label: string,
  key: string,
  action: () => Promise<unknown>,
  variant?: ButtonVariant,
  disabled = false,
): HTMLButtonElement {
  return withFocusKey(
    shellButton(label, () => void run(key, action), variant, disabled),
    key,
  );
}
