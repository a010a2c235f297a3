// How the voice and the subtitles get into the streaming software: in two short steps, or as the illustrated guide.
import { captureNote } from '../../../account/devices/device-choice.ts';
import { shellButton } from '../../../dom/controls.ts';
import { openDialog } from '../../../dom/dialog.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellIcon } from '../../../dom/icons.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { playsNothing } from '../../../state/streamed-microphone.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { segmentedChoice } from '../../widgets/segmented-choice.ts';
import { outputDeviceName, renderVoiceRoles } from './voice-roles.ts';

/**
 * Builds the instructions for bringing the voice and the subtitles into the streaming software, as
 * short steps with buttons or as a guide with pictures. Both forms share the voice roles, the
 * choice of software and the rules for the microphone step, and differ in the function that they
 * hand to bySoftware. That function runs once for the first software and again at each pick, with
 * the snapshot from the time of rendering. A later change of the device or the subtitle window
 * shows only after a new rendering.
 */
const SOFTWARE = ['LIVE Studio', 'OBS'] as const;
type Software = (typeof SOFTWARE)[number];

/** Both buttons give the streaming software something to find: `test` plays a tone, as the first sale is still to come. */
export function renderRoutingSteps(
  snapshot: ShellSnapshot,
  onDone: () => void,
  test: HTMLElement,
  openOverlay: HTMLElement,
): HTMLElement {
  // The caller's button moves into this note, so it stands below the steps and stays there when
  // the software changes.
  const check = note(SHELL_TEXT.routeManual);
  check.append(test);
  return shellElement(
    'div',
    'tf-routing',
    shellElement('header', '', shellTextElement('h2', SHELL_TEXT.routeTitle), note(SHELL_TEXT.routeNote)),
    renderVoiceRoles(snapshot),
    ...bySoftware('tf-card tf-route-diagram', (software) => shortSteps(software, snapshot, openOverlay)),
    check,
    withFocusKey(shellButton(SHELL_TEXT.routeDone, onDone, 'primary'), 'route-done'),
  );
}

export function renderRouteGuide(snapshot: ShellSnapshot): HTMLElement {
  return shellElement(
    'div',
    'tf-routing',
    shellElement('div', '', shellTextElement('h3', SHELL_TEXT.routeGuideTitle), note(SHELL_TEXT.routeGuideNote)),
    renderVoiceRoles(snapshot),
    ...bySoftware('tf-route-guide-steps', (software) => illustratedSteps(software, snapshot)),
    note(SHELL_TEXT.routeGuideCheck),
  );
}

/**
 * The dialog keeps the snapshot it was opened with, and has to be opened again to follow a new
 * one.
 */
export function openRoutingGuideDialog(snapshot: ShellSnapshot): void {
  const content = shellElement('div', 'tf-dialog-content', renderRouteGuide(snapshot));
  openDialog(SHELL_TEXT.routing, content).element.classList.add('tf-dialog--routing');
}

/** Returns the choice of software, and the element whose content follows that choice. */
function bySoftware(className: string, content: (software: Software) => HTMLElement[]): HTMLElement[] {
  // The first software is shown before anything is picked, and must be the same one that the
  // choice starts with.
  const steps = shellElement('div', className, ...content(SOFTWARE[0]));
  const segments = SOFTWARE.map((software) => [software, software] as const);
  // The callback uses `choice` before its declaration is complete. That works because it runs on a
  // pick, when the constant has its value.
  const choice = segmentedChoice<Software>(SHELL_TEXT.liveSoftware, segments, SOFTWARE[0], (software) => {
    choice.mark(software);
    // Only the children are replaced. The element itself is already in the caller's page and must
    // remain the same one.
    steps.replaceChildren(...content(software));
  });
  return [choice.element, steps];
}

/** Without a voice, a muted microphone would leave the viewers in silence. */
function stepWithoutVoice(snapshot: ShellSnapshot): HTMLElement | null {
  // Null lets the callers go on to their usual first step through `??`. Either way the step has
  // the number 1, so the subtitles remain step 2.
  return playsNothing(snapshot) ? step('1', SHELL_TEXT.routeOwnVoice, note(SHELL_TEXT.routeOwnVoiceDetail)) : null;
}

/**
 * A device that isn't the system default gives one note. On the default, a virtual device gives
 * its note and the one on computer sound, and any other gives an empty text and the latter. Both
 * callers cope with the empty text: one joins the notes, the other makes no list item of it.
 */
function captureNotes({ output }: ShellSnapshot): string[] {
  const note = captureNote(outputDeviceName(output.label), output.isVirtual);
  if (!output.playsOnSystemDefault) return [note];
  // Followed to the letter, the step would add the voice a second time.
  return [output.isVirtual ? note : '', SHELL_TEXT.routeComputerSound];
}

/**
 * Each call gets the same `openOverlay` element. An element has only one place in a page, so
 * appending it takes it out of the steps that are about to be replaced.
 */
function shortSteps(software: Software, snapshot: ShellSnapshot, openOverlay: HTMLElement): HTMLElement[] {
  const subtitles = note(SHELL_TEXT.routeSubtitleDetail);
  // Whoever comes back to this step after a restart has no subtitle window, and the streaming software lists only open ones.
  if (!snapshot.subtitle.visible) subtitles.append(`。${SHELL_TEXT.routeSubtitleClosed}`, openOverlay);
  return [
    shellElement('p', 'tf-route-software', shellIcon('monitor'), software),
    stepWithoutVoice(snapshot) ??
      step('1', SHELL_TEXT.routeMicStep, note(SHELL_TEXT.routeMicDetail + captureNotes(snapshot).join(''))),
    step('2', SHELL_TEXT.routeSubtitleStep, subtitles),
  ];
}

function illustratedSteps(software: Software, snapshot: ShellSnapshot): HTMLElement[] {
  // Every software but OBS gets the pictures of LIVE Studio, so a third entry in SOFTWARE needs a
  // branch here. The fixed width and height let the browser reserve the space before the picture
  // has loaded.
  const picture = (subject: string, alt: string) =>
    setAttributes(shellElement('img'), {
      src: `assets/routing/routing-${software === 'OBS' ? 'obs' : 'live-studio'}-${subject}.svg`,
      alt,
      width: 460,
      height: 210,
      decoding: 'async',
    });
  // An empty item is passed on as it is and not wrapped, as an empty `li` would still show its
  // number.
  const list = (...items: string[]) =>
    shellElement('ol', '', ...items.map((item) => item && shellTextElement('li', item)));
  return [
    stepWithoutVoice(snapshot) ??
      step(
        '1',
        SHELL_TEXT.routeGuideAudioTitle,
        picture('audio', SHELL_TEXT.routeGuideAudioAlt(software)),
        list(
          `${SHELL_TEXT.routeGuideAudioApplication(software)} ${SHELL_TEXT.routeGuideAudioFallback(software)}`,
          ...captureNotes(snapshot),
          SHELL_TEXT.routeGuideMuteMic,
        ),
      ),
    step(
      '2',
      SHELL_TEXT.routeGuideSubtitleTitle,
      picture('subtitle', SHELL_TEXT.routeGuideSubtitleAlt(software)),
      list(
        `${SHELL_TEXT.routeGuideOpenSubtitle} ${SHELL_TEXT.routeGuideSubtitleWindow(software)}`,
        SHELL_TEXT.routeGuidePlaceSubtitle,
      ),
    ),
  ];
}

function step(number: string, title: string, ...content: HTMLElement[]): HTMLElement {
  const heading = shellElement('h3', '', shellTextElement('span', number, 'tf-route-number'), title);
  return shellElement('section', 'tf-route-step', heading, ...content);
}

function note(text: string): HTMLElement {
  return shellTextElement('p', text, 'tf-muted');
}
