// The elements of the routing wizard's dialog.
import { shellButton, shellIconButton, shellInput, statusLine } from '../../dom/controls.ts';
import { createKeyedList, type Row } from '../../dom/keyed-list.ts';
import { shellElement, shellTextElement, type Child } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';

export interface RoutingDevice {
  readonly id: string;
  readonly label: string;
  readonly virtual: boolean;
}

/**
 * With an empty text it makes a paragraph that is filled later, as `captureAdvice` is by the
 * wizard's `draw`.
 */
const note = (text: string) => shellTextElement('p', text, 'routing-note');
const actions = (...buttons: HTMLElement[]) => shellElement('div', 'tf-actions', ...buttons);
const step = (title: string, ...content: Child[]) => shellElement('li', '', shellTextElement('h3', title), ...content);

/**
 * The radio's value is the device id, which the wizard reads from the change event. The shared
 * name makes the rows one group, so ticking one clears the others.
 */
function createOutputRow({ id }: RoutingDevice): Row<RoutingDevice & { readonly chosen: boolean }> {
  const radio = Object.assign(shellInput('', id, 'radio'), { name: 'routing-output', className: '' });
  const name = shellElement('span', 'tf-ellipsis');
  const kind = shellElement('span', 'tf-tag');
  return {
    element: shellElement('label', 'routing-output', radio, name, kind),
    // The tick follows `chosen` and not the click. When the wizard refuses a choice during a
    // session, its next `draw` puts the tick back on the output in use.
    update({ label, virtual, chosen }) {
      radio.checked = chosen;
      setText(setAttributes(name, { title: label }), label);
      setText(kind, virtual ? '虚拟声卡' : '本机播放');
    },
  };
}

/**
 * Only builds the elements. Apart from the close button nothing reacts yet: the wizard puts the
 * dialog into the page and adds the listeners.
 */
export function createWizardDialog() {
  const outputs = setAttributes(shellElement('div', 'routing-outputs'), {
    role: 'radiogroup',
    'aria-label': '声音输出',
  });
  const buttons = {
    useComputer: shellButton('使用电脑声音输出', null),
    redetect: shellButton('重新检测', null),
    install: shellButton('安装虚拟声卡', null),
    tone: shellButton('播放测试音', null),
    overlay: shellButton('显示字幕窗', null),
    done: shellButton('完成', null, 'primary'),
  };
  const heard = Object.assign(shellElement('input'), { type: 'checkbox' });
  const status = statusLine();
  const cable = shellElement(
    'details',
    'routing-cable',
    shellTextElement('summary', '可选：使用虚拟声卡'),
    note(SHELL_TEXT.virtualAudioCredit),
    actions(buttons.install),
  );
  const captureAdvice = note('');
  const steps = shellElement(
    'ol',
    'routing-steps',
    step('选择译音从哪里播放', outputs, actions(buttons.useComputer, buttons.redetect), cable),
    step('在直播软件里采集', note(SHELL_TEXT.routeMicDetail), captureAdvice, actions(buttons.tone, buttons.overlay)),
  );
  const heading = setAttributes(shellTextElement('h2', '把译音接入直播软件'), { id: 'audio-routing-title' });
  // `dialog` is declared further down. Reading it inside the arrow function is fine, as that runs
  // on a click; reading it here directly would throw. Closing this way still fires the dialog's
  // `close` event, on which the wizard ends the opening and returns the focus.
  const closeButton = shellIconButton('关闭', 'close', () => dialog.close());
  const confirmation = shellElement('label', 'tf-check', heard, '我已通过直播软件的试听或录制听到汀帆同传的译音');
  const dialog: HTMLDialogElement = shellElement(
    'dialog',
    'tf-dialog tf-dialog--sheet routing-wizard',
    shellElement('header', 'tf-dialog-header', heading, closeButton),
    shellElement('div', 'tf-dialog-content', steps),
    status,
    shellElement('footer', 'tf-dialog-footer', confirmation, buttons.done),
  );
  setAttributes(dialog, { 'aria-labelledby': heading.id });
  // The placeholder says that there are no outputs, so the wizard draws this list only after the
  // devices were read.
  const list = createKeyedList(outputs, {
    keyOf: ({ id }) => id,
    createRow: createOutputRow,
    placeholder: note('没有找到声音输出设备。'),
  });
  return { dialog, outputs, list, captureAdvice, buttons, heard, status };
}
