// The service, the direction and the voice.
import { paymentFeaturesVisible } from '../../../account/payment/payment-features.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { LANGUAGE_SETTING, VOICE_SETTING, type PickedSetting } from '../../widgets/selector.ts';
import { note, rowCard, section, selectorRow } from '../../widgets/setting-rows.ts';

/**
 * The ids are what SOURCE_SETTING saves, and renderTranslationSection compares the current source
 * with 'byok' to pick the billing note, so an id can't be renamed here alone.
 */
const SOURCES = [
  { id: 'platform', label: SHELL_TEXT.platformService },
  { id: 'byok', label: SHELL_TEXT.byokSource },
];

const SOURCE_SETTING: PickedSetting = {
  title: SHELL_TEXT.changeServiceSource,
  read: ({ service }) => ({ id: service.source, choices: SOURCES }),
  // The picker hands back a plain id. Whatever is not exactly 'platform' is saved as 'byok', so a
  // third entry in SOURCES would be stored as 'byok' until this line knows it.
  save: (facade, id) => facade.setServiceSource(id === 'platform' ? 'platform' : 'byok'),
};

const SERVICE_SETTING: PickedSetting = {
  title: SHELL_TEXT.changeService,
  // The service part of the snapshot already has the shape that read must return, so it goes
  // through as it is.
  read: ({ service }) => service,
  save: (facade, id) => facade.setService(id),
};

export function renderTranslationSection(context: ShellViewContext): Screen {
  const { locked, service, languages, voicePreviewAllowed } = context.getSnapshot();
  // previewVoice is passed without its facade, so it must not rely on `this`. The button joins the
  // voice row only while voicePreviewAllowed is true.
  const preview = actionButton(
    context,
    SHELL_TEXT.preview,
    'preview',
    context.facade.previewVoice,
    'secondary',
    locked,
  );
  const billing = service.source === 'byok' ? SHELL_TEXT.byokBilling : SHELL_TEXT.platformWalletNote;
  const element = section(
    '翻译',
    rowCard(
      selectorRow(context, SHELL_TEXT.serviceSource, SOURCE_SETTING, 'settings-source'),
      selectorRow(context, SHELL_TEXT.service, SERVICE_SETTING, 'settings-service'),
    ),
    service.hint && note(service.hint),
    paymentFeaturesVisible() && note(billing),
    rowCard(
      selectorRow(context, SHELL_TEXT.language, LANGUAGE_SETTING, 'settings-language'),
      selectorRow(context, SHELL_TEXT.voice, VOICE_SETTING, 'settings-voice', voicePreviewAllowed && preview),
    ),
    note(SHELL_TEXT.languageCount(languages.length)),
  );
  return { element };
}
