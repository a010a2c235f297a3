// Who hears what, with the names of the seller's own devices.
import { languageName } from '../../../../src/shared/memory/history-languages.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellIcon, type IconName } from '../../../dom/icons.ts';
import { LatestLifetime, runAfter } from '../../../dom/lifetime.ts';
import { shellElement, shellTextElement, type Child } from '../../../dom/shell-element.ts';
import { setText } from '../../../dom/update.ts';
import { LIVE_FAULTS } from '../../../messages/live-notices.ts';
import { SESSION_REFUSALS } from '../../../messages/session-refusals.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { playsNothing, playsVoice } from '../../../state/streamed-microphone.ts';
import { isOutputMissing } from '../../snapshot/output.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';

/**
 * Builds the section that tells the seller who hears what: the microphone to speak into, what
 * reaches the viewers, and what the seller hears. renderVoiceRoles works out the names and notes
 * from one snapshot, role lays out each block, and copyButton offers the bare device name. The
 * blocks keep the texts they were built with, so a changed snapshot needs a new render. After
 * building, the label of the copy button is the one thing that changes.
 */
const COPIED_MS = 2000;

/** The name under which the streaming software lists the output. */
export function outputDeviceName(label: string): string {
  // The group is greedy and runs to the last bracket, so 跟随系统（耳机（USB）） gives 耳机（USB）. Without the
  // whole form from start to end, the label comes back unchanged.
  return /^跟随系统（(.+)）$/.exec(label)?.[1] ?? label;
}

export function renderVoiceRoles(snapshot: ShellSnapshot): HTMLElement {
  const { language, locked, microphone, microphones, output } = snapshot;
  const microphoneName = microphones.find(({ id }) => id === microphone)?.label ?? SHELL_TEXT.defaultMicrophone;
  const device = outputDeviceName(output.label);
  const spoken = language === 'zh' ? '英文' : '中文';
  const ownNote = output.isVirtual ? SHELL_TEXT.voiceRoleYouVirtual : SHELL_TEXT.voiceRoleYouSpeaker(output.label);
  const missing = locked ? LIVE_FAULTS.outputLost.running : SESSION_REFUSALS.outputMissing;
  const outputMissing = isOutputMissing(output.choices, output.id) ? missing : '';
  // Playing nothing comes first, so a missing output is not reported when no voice would go to it.
  // An empty result means that there is a voice with a place to go, and only then do the device
  // name, its copy button and the seller's own block appear.
  const noVoice = playsNothing(snapshot) ? SHELL_TEXT.voiceRoleAudienceOwnVoice : outputMissing;
  return shellElement(
    'section',
    'tf-voice-roles',
    shellTextElement('h3', SHELL_TEXT.voiceRolesTitle),
    role(
      'mic',
      SHELL_TEXT.voiceRoleSpeak,
      SHELL_TEXT.voiceRoleSpeakValue(microphoneName),
      SHELL_TEXT.voiceRoleSpeakNote(spoken, language === 'en' ? '英文' : languageName(language)),
    ),
    ...(noVoice
      ? [role('voice', SHELL_TEXT.voiceRoleAudience, '', noVoice)]
      : [
          role(
            'voice',
            SHELL_TEXT.voiceRoleAudience,
            SHELL_TEXT.voiceRoleAudienceValue(device, playsVoice(snapshot) ? '译音' : '原声'),
            SHELL_TEXT.voiceRoleAudienceNote(device, spoken),
            copyButton(device),
          ),
          role('voice', SHELL_TEXT.voiceRoleYou, output.label, ownNote),
        ]),
  );
}

/**
 * With an empty value no value paragraph is made, which leaves just the title and the note.
 */
function role(icon: IconName, title: string, value: string, note: string, action?: Child): HTMLElement {
  return shellElement(
    'div',
    'tf-voice-role',
    shellElement('h4', '', shellIcon(icon), title),
    value && shellTextElement('p', value),
    shellTextElement('p', note, 'tf-muted'),
    action,
  );
}

function copyButton(device: string): HTMLElement {
  const confirmation = new LatestLifetime();
  const button = shellButton(SHELL_TEXT.copyDeviceName, () => {
    // A refused copy needs no message: the name stands beside the button, and the label does not change.
    navigator.clipboard.writeText(device).then(confirm, () => {});
  });

  function confirm(): void {
    setText(button, SHELL_TEXT.copied);
    // Each copy renews the signal, so the timer of an earlier copy cannot restore the label too
    // soon: copies at 0 and 1500 ms bring it back at 3500, not at 2000.
    runAfter(COPIED_MS, () => setText(button, SHELL_TEXT.copyDeviceName), { signal: confirmation.renew() });
  }

  return withFocusKey(button, 'copy-device-name');
}
