// The settings: a list of sections, and the chosen one beside it.
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellIcon, type IconName } from '../../../dom/icons.ts';
import { whenEnded } from '../../../dom/lifetime.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { appearanceSelect } from '../../widgets/appearance-select.ts';
import { pageHeading, shellBanner } from '../../widgets/blocks.ts';
import { note, rowCard, section } from '../../widgets/setting-rows.ts';
import { renderFaqPanel } from '../faq/faq-panel.ts';
import { renderTermsPanel } from '../terms/terms-panel.ts';
import { renderCommentsSection } from './comments-section.ts';
import { renderDevicesSection } from './devices-section.ts';
import { renderSubtitleSection } from './subtitle-section.ts';
import { renderTranslationSection } from './translation-section.ts';

/**
 * Lays out the settings page: a list of entries made from one table of sections, and beside it the
 * section that was asked for. A row of the table pairs an id with a label, an icon and a render
 * function, and the choice travels through context.go, so the page keeps no state of its own. The
 * screen that a section returns is passed on with its other members, and just its element is
 * wrapped in the page. The appearance and privacy sections are rendered here as well.
 */
interface Section {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  /** The whole section is read-only during a session. */
  readonly locks?: true;
  readonly render: (context: ShellViewContext, locked: boolean) => Screen;
}

const PRIVACY = '隐私与 AI 标识';

/**
 * The locks flag merely adds the banner above a section; turning off the controls is up to each
 * render function. The subtitle section goes without the flag because it shows the same banner
 * itself, and with both the banner would stand there twice.
 */
const SECTIONS: readonly Section[] = [
  { id: 'translation', label: '翻译', icon: 'globe', locks: true, render: renderTranslationSection },
  { id: 'devices', label: '声音设备', icon: 'mic', locks: true, render: renderDevicesSection },
  { id: 'subtitle', label: SHELL_TEXT.subtitleSettings, icon: 'caption', render: renderSubtitleSection },
  { id: 'terms', label: SHELL_TEXT.terms, icon: 'edit', locks: true, render: renderTermsPanel },
  { id: 'faq', label: SHELL_TEXT.faq, icon: 'help', render: renderFaqPanel },
  { id: 'comments', label: SHELL_TEXT.publicChat, icon: 'chat', locks: true, render: renderCommentsSection },
  { id: 'appearance', label: '外观', icon: 'monitor', render: renderAppearanceSection },
  { id: 'privacy', label: PRIVACY, icon: 'user', render: renderPrivacySection },
];

export function renderSettingsView(context: ShellViewContext, sectionId: string): Screen {
  const { locked, publicChat } = context.getSnapshot();
  // 'routing' names a card inside the devices section and has no row of its own. Any other unknown
  // id falls back to the first row, the translation.
  const wanted = sectionId === 'routing' ? 'devices' : sectionId;
  const current = SECTIONS.find(({ id }) => id === wanted) ?? SECTIONS[0]!;
  // Only the list drops the comments when they are unavailable. The current section is looked up
  // in the full table, so an open comments section stays and can say why it does not work.
  const listed = SECTIONS.filter(({ id }) => id !== 'comments' || publicChat.available);
  const content = current.render(context, locked);
  const saving = current.id === 'appearance' ? '仅保存在这台电脑' : SHELL_TEXT.settingsSaved;

  function entry({ id, label, icon }: Section): HTMLElement {
    const button = shellButton(label, () => context.go('settings', id), 'nav');
    button.prepend(shellIcon(icon));
    // The comparison is with the section that was found, not with the id asked for, so 'routing'
    // marks the devices entry.
    return setAttributes(withFocusKey(button, `section-${id}`), { 'aria-current': id === current.id ? 'page' : null });
  }

  const element = shellElement(
    'div',
    'tf-page tf-settings',
    pageHeading(SHELL_TEXT.settings, () => context.go('home'), saving).element,
    setAttributes(shellElement('nav', '', ...listed.map(entry)), { 'aria-label': SHELL_TEXT.settings }),
    shellElement(
      'div',
      'tf-settings-section',
      locked && current.locks && shellBanner(SHELL_TEXT.settingsLocked),
      content.element,
    ),
  );
  // The spread hands on the section's update and dispose. The element must come after it, or the
  // bare section would take the place of the page.
  return { ...content, element };
}

function renderAppearanceSection({ theme }: ShellViewContext): Screen {
  const select = appearanceSelect(theme, 'tf-settings-appearance');
  const hint = note('跟随系统会随电脑的浅色或深色设置自动切换。也可以在这里固定选择。');
  return { ...select, element: section('外观', hint, rowCard(select.element)) };
}

function renderPrivacySection({ facade, report }: ShellViewContext): Screen {
  const lifetime = new AbortController();
  const status = setAttributes(shellTextElement('p', '正在读取隐私设置…', 'tf-muted'), { role: 'status' });
  facade.createComplianceSettingsView().then(
    (view) => {
      if (!lifetime.signal.aborted) status.replaceWith(view.element);
      // This stands outside the check above, so a view that arrives after the section is gone is
      // disposed too, though it is never shown.
      whenEnded(lifetime.signal, () => view.dispose());
    },
    (error: unknown) => {
      // Once the section is left, a failed load concerns nobody, so it is neither shown nor
      // reported.
      if (lifetime.signal.aborted) return;
      setText(status, '隐私设置读取失败，请重新进入此页。');
      report(error);
    },
  );
  const element = section(PRIVACY, shellElement('div', 'tf-card tf-privacy-card', status));
  return { element, dispose: () => lifetime.abort() };
}
