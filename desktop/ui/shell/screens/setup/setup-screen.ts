// The first-time preparation: sign-in, language, sound and routing, beside a rail that shows the progress.
import { clamp } from '../../../../src/shared/values.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellIcon } from '../../../dom/icons.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, type SelectOption } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { translatesForFree } from '../../snapshot/shell-snapshot.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { LANGUAGE_SETTING, openSettingPicker } from '../../widgets/selector.ts';
import { renderRoutingSteps } from '../routing/routing-guide.ts';
import { renderSignIn } from './sign-in.ts';
import { renderSoundStep } from './sound-step.ts';
import { MOVE_KEY, nextButton, previousButton, stepHeading } from './step-parts.ts';

/**
 * The position in this list is the number kept in onboarding.step: 0 is the sign-in, 3 the
 * routing. The steps pass these numbers to nextButton and previousButton as literals, so a new or
 * moved entry means changing them too, and the titles in SHELL_TEXT.steps must keep the same
 * order.
 */
const STEPS = [renderSignIn, renderLanguageStep, renderSoundStep, renderRoutingStep];
const LAST_STEP = STEPS.length - 1;
const LANGUAGES_SHOWN = 8;

export function renderSetupView(context: ShellViewContext): Screen {
  const { authenticated, onboarding } = context.getSnapshot();
  // Whoever is signed out sees step 0, whatever step was saved. Signed in, the saved step is
  // forced into 1 to 3: a saved 0 gives the language step, and a saved 7 gives the routing.
  const current = authenticated ? clamp(onboarding.step, 1, LAST_STEP) : 0;
  const step = STEPS[current]!(context);
  const card = shellElement('div', 'tf-setup-card', step.element, authenticated && skipBlock(context));
  // The spread keeps the step's own update and dispose, which the sign-in and the sound step need.
  // Only the element is replaced, by the frame that holds the rail and the card.
  return { ...step, element: shellElement('div', 'tf-setup', rail(current), card) };
}

function rail(current: number): HTMLElement {
  // With current = 2, the first two discs show a check, the third "3" and the fourth "4". The
  // first three items are active, and only the third carries aria-current.
  const items = SHELL_TEXT.steps.map((title, index) => {
    const disc = shellElement('span', 'tf-step-disc', index < current ? shellIcon('check') : String(index + 1));
    const item = shellElement('li', index <= current ? 'is-active' : '', disc, title);
    return setAttributes(item, { 'aria-current': index === current ? 'step' : null });
  });
  const boat = setAttributes(shellElement('img'), { src: 'assets/setup/boat-at-dawn.svg', alt: '' });
  return shellElement('div', 'tf-setup-rail', shellElement('ol', 'tf-stepper', ...items), boat);
}

function skipBlock(context: ShellViewContext): HTMLElement {
  const snapshot = context.getSnapshot();
  // Skipping saves the last step together with completed = true, the same end that the
  // confirmation in renderRoutingStep reaches, but without confirmRoute.
  const complete = () => context.facade.setOnboarding(LAST_STEP, true);
  const skip = actionButton(context, SHELL_TEXT.localSkip, MOVE_KEY, complete, 'primary', snapshot.locked);
  const note = translatesForFree(snapshot) ? SHELL_TEXT.localSkipFreeNote : SHELL_TEXT.localSkipNote;
  return shellElement(
    'div',
    'tf-setup-skip',
    withFocusKey(skip, 'setup-skip'),
    shellTextElement('small', note, 'tf-muted'),
  );
}

function renderLanguageStep(context: ShellViewContext): Screen {
  const { facade } = context;
  const { language, languages } = context.getSnapshot();
  const more = shellButton(SHELL_TEXT.moreLanguages, () => openSettingPicker(context, LANGUAGE_SETTING), 'text');
  // A choice from the picker has no button here, and the step would look as if nothing was chosen.
  const picked = languages.slice(LANGUAGES_SHOWN).find(({ id }) => id === language);

  // The focus key is made from the language id, so the focus can find the same button again after
  // a choice has redrawn the step. aria-pressed marks the language in use.
  function languageButton({ id, label, disabled }: SelectOption): HTMLElement {
    const button = actionButton(context, label, 'language', () => facade.setLanguage(id), 'language', disabled);
    return setAttributes(withFocusKey(button, `language-${id}`), { 'aria-pressed': id === language });
  }

  const element = shellElement(
    'div',
    'tf-setup-step',
    stepHeading(SHELL_TEXT.setupLanguage),
    shellElement(
      'div',
      'tf-language-grid',
      ...languages.slice(0, LANGUAGES_SHOWN).map(languageButton),
      shellElement(
        'div',
        'tf-language-more',
        withFocusKey(more, 'more-languages'),
        picked && shellTextElement('p', picked.label, 'tf-tag tf-tag--good'),
      ),
    ),
    shellElement(
      'div',
      'tf-setup-row',
      actionButton(context, SHELL_TEXT.account, 'account', facade.openMoreAccount, 'text'),
      nextButton(context, 2, !language),
    ),
  );
  return { element };
}

function renderRoutingStep(context: ShellViewContext): Screen {
  const { facade, getSnapshot, run } = context;
  // The order matters: if confirmRoute fails, setOnboarding is not reached, and the set-up stays
  // open at this step instead of ending with an unconfirmed route.
  const confirm = async () => {
    await facade.confirmRoute();
    await facade.setOnboarding(LAST_STEP, true);
  };
  const test = actionButton(context, SHELL_TEXT.routeTest, 'route-test', facade.runRouteTest, 'text');
  const openOverlay = actionButton(context, SHELL_TEXT.openSubtitle, 'overlay', facade.showOverlay, 'text');
  const steps = renderRoutingSteps(getSnapshot(), () => void run(MOVE_KEY, confirm), test, openOverlay);
  // There is a way back to step 2 but no next button: the step is left forwards by the
  // confirmation or by the skip block under it.
  return { element: shellElement('div', 'tf-setup-step tf-setup-routing', steps, previousButton(context, 2)) };
}
