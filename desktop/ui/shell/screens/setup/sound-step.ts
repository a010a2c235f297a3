// The step that prepares the microphone, the voice output and the subtitle window.
import { setBusy } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import {
  openProblem,
  standsInTheWay,
  translatesForFree,
  type ShellCheck,
  type ShellSnapshot,
} from '../../snapshot/shell-snapshot.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { shellCheckCard } from '../../widgets/blocks.ts';
import { microphoneLevelMeter, showLevel } from '../../widgets/level-meter.ts';
import { createMicrophoneChange } from '../../widgets/microphone-change.ts';
import { createProblemLine } from '../../widgets/problem-line.ts';
import { createWordRequest } from '../../widgets/word-request.ts';
import { nextButton, previousButton, stepHeading } from './step-parts.ts';

export function renderSoundStep(context: ShellViewContext): Screen {
  const { facade, isRunning, run } = context;
  const snapshot = context.getSnapshot();
  const { account, checks, virtualAudio } = snapshot;
  const problem = createProblemLine(context, 'service');
  const blocked = checks.some(standsInTheWay);
  const skipNote = translatesForFree(snapshot) ? SHELL_TEXT.skipAudioSetupFreeNote : SHELL_TEXT.skipAudioSetupNote;
  const meter = microphoneLevelMeter();
  const blockedNote = setAttributes(shellElement('small', 'tf-muted tf-setup-blocked'), { role: 'status' });
  const unheard = checks.some(({ id, status }) => id === 'microphone' && status === 'pending');
  // Whoever comes back to this step has a microphone, but it is closed, and he would speak in vain.
  const whatToDo = unheard ? '请点“开始准备”，再说句话' : SHELL_TEXT.preparationBlocked;
  const change = createMicrophoneChange(context);
  const drawRequest = createWordRequest((text, inVain) => {
    setText(blockedNote, text || whatToDo);
    change.offer(inVain);
  });
  const openOverlay = actionButton(context, SHELL_TEXT.openSubtitle, 'overlay', facade.showOverlay, 'text');
  const recheck = actionButton(context, SHELL_TEXT.recheck, 'devices', facade.recheckDevices, 'text');
  const prepare = shellButton(SHELL_TEXT.prepare, () => {
    void run('prepare', () => prepareSound(context, account.id));
  });

  function checkCard({ id, label, detail, status }: ShellCheck): HTMLElement | null {
    // Without a microphone there is no level, and the text asks for another check.
    if (id === 'microphone')
      return shellCheckCard('mic', label, detail, status, change.element, status === 'attention' ? recheck : meter);
    if (id === 'overlay') return shellCheckCard('caption', label, detail, status, openOverlay);
    return id === 'audio' ? shellCheckCard('monitor', label, detail, status) : null;
  }

  const card = shellElement(
    'div',
    'tf-card tf-setup-checks',
    ...checks.map(checkCard),
    shellElement(
      'div',
      'tf-actions',
      withFocusKey(prepare, 'prepare'),
      !virtualAudio.installed &&
        actionButton(context, SHELL_TEXT.skipAudioSetup, 'subtitle-setup', facade.continueWithSubtitles),
    ),
    !virtualAudio.installed && shellTextElement('small', skipNote, 'tf-muted'),
  );
  const element = shellElement(
    'div',
    'tf-setup-step',
    stepHeading(SHELL_TEXT.setupPrepare, SHELL_TEXT.setupPrepareNote),
    card,
    shellElement(
      'div',
      'tf-setup-row',
      previousButton(context, 1),
      nextButton(context, 3, blocked),
      blocked && (openProblem(snapshot) ? problem.element : blockedNote),
    ),
  );
  problem.element.classList.add('tf-setup-blocked');

  function update(next: ShellSnapshot): void {
    const { microphoneLevel, microphoneListening } = next;
    problem.update(next);
    setBusy(prepare, isRunning('prepare'));
    setBusy(recheck, isRunning('devices'));
    showLevel(meter, microphoneLevel);
    drawRequest(microphoneListening && unheard, microphoneLevel);
  }

  update(snapshot);
  return { element, update };
}

/** A failed call does not stop the next one. Nothing is done or reported for another account. */
async function prepareSound({ facade, report }: ShellViewContext, accountId: string | null): Promise<void> {
  const sameAccount = () => facade.getSnapshot().account.id === accountId;
  // A service that hangs would hold up the rest until the seller's first session runs, which then refuses it.
  const recheckDevices = () => facade.recheckDevices(true);
  async function enableVoiceOutput(): Promise<void> {
    const { onboarding, outputMode } = facade.getSnapshot();
    // A microphone can take seconds, and the seller has gone on with subtitles alone meanwhile.
    if (!onboarding.completed || outputMode !== 'subtitles') await facade.enableVoiceOutput();
  }
  for (const call of [recheckDevices, enableVoiceOutput, facade.showOverlay]) {
    try {
      if (sameAccount()) await call();
    } catch (error) {
      if (sameAccount()) report(error);
    }
  }
}
