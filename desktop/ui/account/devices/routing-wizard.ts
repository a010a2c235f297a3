// Leads the seller to an output that the streaming software hears, and remembers for which output that was confirmed.
import { setDisabled, whileBusy, type Control } from '../../dom/busy.ts';
import { rememberFocus } from '../../dom/dialog.ts';
import { LatestLifetime } from '../../dom/lifetime.ts';
import { on, type Listener } from '../../dom/listeners.ts';
import { readLocalText, writeLocalText } from '../../dom/local-storage.ts';
import { setText } from '../../dom/update.ts';
import { errorText } from '../../messages/user-message.ts';
import { writeMessage, type MessageTone } from '../../state/message-line.ts';
import type { AudioRoutingWizard } from '../settings-panel-types.ts';
import { captureNote } from './device-choice.ts';
import type { ToneOutcome } from './loopback-tone.ts';
import { createWizardDialog, type RoutingDevice } from './routing-wizard-dialog.ts';

const STORAGE_KEY = 'tingfan.audio-routing.v1';

type Notice = readonly [text: string, tone: MessageTone];

const TONE_NOTICES: Readonly<Record<ToneOutcome, Notice>> = {
  heard: ['虚拟声卡已收到测试音；请再到直播软件里确认。', 'success'],
  silent: ['虚拟声卡没有收到测试音，请检查它是否被静音。', 'warning'],
  played: ['测试音已播放，请在直播软件里确认是否收到。', 'normal'],
};

export interface RoutingWizardOptions {
  readonly root: HTMLElement;
  listDevices(): Promise<readonly RoutingDevice[]>;
  selectedOutput(): string;
  applyOutput(id: string): Promise<void>;
  applyApplicationOutput(): Promise<void>;
  installVirtualAudio(): Promise<{ readonly message: string }>;
  loopbackTest(outputId: string, signal: AbortSignal): Promise<ToneOutcome>;
  showOverlay(): Promise<void>;
  busy(): boolean;
  routeKey(): string;
  /** Whether a chosen output is also the one that the system uses. */
  choseSystemOutput(): boolean;
  statusChanged(): void;
}

export function createAudioRoutingWizard(
  options: RoutingWizardOptions,
): AudioRoutingWizard & { readonly listeners: readonly Listener[] } {
  const { root } = options;
  const { dialog, outputs, list, captureAdvice, buttons, heard, status } = createWizardDialog();
  const stepButtons: Control[] = [buttons.useComputer, buttons.redetect, buttons.install, buttons.tone];
  const openings = new LatestLifetime();
  let opening = AbortSignal.abort();
  /** Null until they are read: an empty list tells the seller that there are none. */
  let devices: readonly RoutingDevice[] | null = null;
  /** What the ticked box speaks of. */
  let shownRoute = '';
  let returnFocus = () => {};
  root.append(dialog);

  const route = () => `route:${options.routeKey()}`;
  /** Made on the system's own output, it holds only there: streaming software may record whatever output the system uses. */
  const confirmation = () => (options.choseSystemOutput() ? `${route()}|system` : route());

  function draw(): void {
    if (shownRoute !== route()) heard.checked = false;
    shownRoute = route();
    if (devices) list.draw(devices.map((device) => ({ ...device, chosen: device.id === options.selectedOutput() })));
    const chosen = devices?.find(({ id }) => id === options.selectedOutput());
    setText(captureAdvice, chosen ? captureNote(chosen.label, chosen.virtual) : '');
    setDisabled(buttons.done, !heard.checked);
  }

  /** Runs one step at a time, and tells its outcome inside the dialog. */
  async function runStep(work: () => Promise<Notice | void>): Promise<void> {
    const signal = opening;
    const tell = (...notice: Notice) => signal.aborted || writeMessage(status, ...notice);
    try {
      tell(...((await whileBusy(stepButtons, work)) ?? ['', 'normal']));
    } catch (error) {
      tell(errorText(error), 'error');
    }
    draw();
  }

  /** For a step that changes the sound, or that the audience would hear. */
  const runUnlessLive = (work: () => Promise<Notice | void>) =>
    runStep(async () => (options.busy() ? ['请先结束当前翻译，再修改声音设置。', 'warning'] : work()));

  async function detect(): Promise<void> {
    devices = await options.listDevices();
  }

  async function install(): Promise<Notice> {
    const { message } = await options.installVirtualAudio();
    await detect();
    return [message, 'warning'];
  }

  async function playTone(): Promise<Notice> {
    writeMessage(status, '正在播放测试音…');
    return TONE_NOTICES[await options.loopbackTest(options.selectedOutput(), opening)];
  }

  function chooseOutput({ target }: Event): Promise<void> {
    const id = (target as HTMLInputElement).value;
    return runUnlessLive(() => options.applyOutput(id));
  }

  function open(): void {
    if (dialog.open) return;
    opening = openings.renew();
    heard.checked = false;
    writeMessage(status, '');
    draw();
    // Inside a part of the page that is not displayed, a modal dialog would block the window without being seen.
    if (root.contains(dialog) && !root.checkVisibility()) document.body.append(dialog);
    returnFocus = rememberFocus();
    dialog.showModal();
    void runStep(detect);
  }

  function close(): void {
    openings.end();
    dialog.close();
  }

  function leave(): void {
    if (dialog.open) return;
    openings.end();
    // The browser itself knows only the old control, which another output has taken off the screen.
    returnFocus();
  }

  function confirm(): void {
    // If the storage fails, the route just never counts as confirmed.
    writeLocalText(STORAGE_KEY, confirmation());
    options.statusChanged();
  }

  function finish(): void {
    // The output may have been unplugged since the box was ticked.
    draw();
    if (!heard.checked) return;
    confirm();
    close();
  }

  return {
    open,
    close,
    confirm,
    completed: () => [route(), confirmation()].includes(readLocalText(STORAGE_KEY).text ?? ''),
    confirmedBefore: () => Boolean(readLocalText(STORAGE_KEY).text),
    listeners: [
      on(dialog, 'close', leave),
      on(outputs, 'change', chooseOutput),
      on(buttons.useComputer, 'click', () => runUnlessLive(() => options.applyApplicationOutput())),
      on(buttons.redetect, 'click', () => runStep(detect)),
      on(buttons.install, 'click', () => runUnlessLive(install)),
      on(buttons.tone, 'click', () => runUnlessLive(playTone)),
      on(buttons.overlay, 'click', () => options.showOverlay()),
      on(heard, 'change', draw),
      on(buttons.done, 'click', finish),
    ],
  };
}
