// The membership's native confirmation dialogs: "取消" and one action button, shown over the main window.
import type { Dialogs, PageWindow, Question } from '../platform/platform.ts';

export interface DialogOptions {
  readonly dialogs: Pick<Dialogs, 'ask' | 'openAddress'>;
  mainWindow(): PageWindow | null;
}

type Confirmation = Pick<Question, 'title' | 'message' | 'detail'> & { readonly verb: string };

export async function confirm({ dialogs, mainWindow }: DialogOptions, { verb, ...texts }: Confirmation) {
  const over = mainWindow();
  // The service may have taken seconds to answer, and a window minimized meanwhile would hide its question.
  over?.present();
  const question = { ...texts, over, buttons: ['取消', verb], defaultButton: 1, cancelButton: 0 };
  return (await dialogs.ask({ ...question, kind: 'question' })) === 1;
}

/** The address came from the service or from a form, so the member sees its host before the browser does. */
export async function openAfterConfirmation(options: DialogOptions, subject: string, address: string) {
  const opened = await confirm(options, {
    title: `打开${subject}`,
    message: `将在默认浏览器中打开${subject}`,
    detail: `网站：${new URL(address).host}`,
    verb: '打开',
  });
  if (opened) await options.dialogs.openAddress(address);
  return { opened };
}
