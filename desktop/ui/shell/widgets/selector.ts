// A button that shows a setting's value and opens a picker for it, and the settings that several screens offer so.
import { setDisabled } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setText, type SelectOption } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../frame/screen.ts';
import type { ShellFacade } from '../frame/shell-facade.ts';
import { directionLabel } from '../snapshot/languages.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { choiceLabel } from './formatters.ts';
import { openPicker } from './picker.ts';

interface Offer {
  readonly id: string;
  readonly choices: readonly SelectOption[];
  /** By default, the label of the current choice. */
  readonly label?: string;
  readonly previewAllowed?: boolean;
}

export interface PickedSetting {
  /** The picker's title. */
  readonly title: string;
  read(snapshot: ShellSnapshot): Offer;
  save(facade: ShellFacade, id: string): Promise<void>;
}

export const LANGUAGE_SETTING: PickedSetting = {
  title: SHELL_TEXT.changeLanguage,
  read: ({ language, languages }) => ({
    id: language,
    choices: languages,
    // It is not among the choices while only its subtitles are possible.
    label: languages.find(({ id }) => id === language)?.label ?? directionLabel(language),
  }),
  save: (facade, id) => facade.setLanguage(id),
};

export const VOICE_SETTING: PickedSetting = {
  title: SHELL_TEXT.changeVoice,
  read: ({ voice, voices, voicePreviewAllowed }) => ({
    id: voice,
    choices: voices,
    previewAllowed: voicePreviewAllowed,
  }),
  save: (facade, id) => facade.setVoice(id),
};

export const MICROPHONE_SETTING: PickedSetting = {
  title: SHELL_TEXT.microphone,
  read: ({ microphone, microphones }) => ({ id: microphone, choices: microphones }),
  save: (facade, id) => facade.setMicrophone(id),
};

export const OUTPUT_SETTING: PickedSetting = {
  title: '选择译音输出',
  read: ({ output }) => output,
  save: (facade, id) => facade.setOutput(id),
};

export function openSettingPicker(
  { facade, getSnapshot, report, attempt }: ShellViewContext,
  setting: PickedSetting,
): void {
  const snapshot = getSnapshot();
  if (snapshot.locked) return;
  const { id, choices, previewAllowed } = setting.read(snapshot);
  const save = (chosen: string) => attempt(() => setting.save(facade, chosen));
  const preview = (voice: string) => attempt(() => facade.previewVoice(voice));
  const picker = openPicker(setting.title, choices, id, save, report, previewAllowed ? preview : undefined);
  // Whoever misses a device in the list plugs it in, and waits for it there.
  const unsubscribe = facade.subscribe((next) => picker.offer(setting.read(next).choices));
  picker.signal.addEventListener('abort', unsubscribe);
}

/** With a caption, the button reads "caption · value". It is disabled during a session. */
export function createSelector(
  context: ShellViewContext,
  setting: PickedSetting,
  focusKey: string,
  caption = '',
): Required<Pick<Screen, 'element' | 'update'>> {
  const value = shellElement('span', 'tf-selector-value');
  const text = shellElement(
    'span',
    'tf-ellipsis',
    caption && shellTextElement('span', `${caption} · `, 'tf-muted'),
    value,
  );
  const element = withFocusKey(
    shellButton(text, () => openSettingPicker(context, setting), 'selector'),
    focusKey,
  );

  function update(snapshot: ShellSnapshot): void {
    const { id, choices, label = choiceLabel(choices, id) } = setting.read(snapshot);
    setText(value, label);
    setAttributes(element, { title: label, 'aria-haspopup': 'dialog' });
    setDisabled(element, snapshot.locked);
  }

  update(context.getSnapshot());
  return { element, update };
}
