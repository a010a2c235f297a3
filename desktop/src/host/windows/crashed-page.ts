// A window whose page has died can say nothing itself, so the host asks the seller whether to open it again.
import type { Dialogs, PageWindow } from '../../platform/platform.ts';
import { appName } from '../about-application.ts';

const QUESTIONS = {
  main: {
    message: '主界面意外关闭',
    detail: '正在进行的翻译已停止，已保存的设置和翻译记录都还在。请重新打开界面，再开始翻译。',
    buttons: ['重新打开', '退出软件'],
  },
  overlay: {
    message: '字幕窗意外关闭',
    detail: '观众现在看不到字幕，译音不受影响。重新打开后，请在直播软件里确认字幕已恢复。',
    buttons: ['重新打开', '暂不打开'],
  },
};

export async function wantsPageAgain(dialogs: Dialogs, role: keyof typeof QUESTIONS, over: PageWindow | null) {
  // A seller has often minimized it for the sale, and it would hide its question.
  over?.present();
  const question = { ...QUESTIONS[role], over, title: appName, defaultButton: 0, cancelButton: 1 };
  return (await dialogs.ask({ kind: 'warning', ...question })) === 0;
}
