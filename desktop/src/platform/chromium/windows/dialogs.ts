// Dialogs as small windows of their own, and opening an address in the default browser.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { waitAtMost } from '../../../shared/async.ts';
import { centredIn } from '../../display-matching.ts';
import type { Dialogs, FileChoice } from '../../platform.ts';
import { DIALOG_WIDTH, openFilePage, questionPage, saveFilePage, type Notice } from './dialog-pages.ts';
import type { ChromiumWindow } from './page-window.ts';
import type { WindowSystem } from './window-system.ts';

const OPENERS: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
  darwin: ['open'],
};
/** An opener that has to start the browser first may stay for as long as that runs. */
const OPENER_VERDICT_MS = 1000;

type Placing = Pick<FileChoice, 'title' | 'over'>;

async function answerOf({ target }: ChromiumWindow): Promise<unknown> {
  const { page } = target!;
  const { result } = await page.call('Runtime.evaluate', { expression: 'answer', awaitPromise: true });
  // A page is never told where a picked file lies; the browser tells us.
  return result.objectId ? (await page.call('DOM.getFileInfo', { objectId: result.objectId })).path : result.value;
}

async function openAddress(address: string, env: NodeJS.ProcessEnv): Promise<void> {
  const [program, ...args] = OPENERS[process.platform] ?? ['xdg-open'];
  // As a parsed URL it cannot begin with a dash and pass for a switch.
  const opener = spawn(program, [...args, new URL(address).href], { env, stdio: 'ignore', detached: true });
  opener.unref();
  await waitAtMost(once(opener, 'exit'), OPENER_VERDICT_MS);
  if (opener.exitCode) throw new Error('无法打开默认浏览器');
}

export function createDialogs(ready: () => Promise<WindowSystem>, environment: NodeJS.ProcessEnv): Dialogs {
  /** Each open dialog, and the window that it blocks. */
  const parents = new Map<ChromiumWindow, ChromiumWindow | undefined>();
  let lastNumber = 0;

  function holdStill(parent: ChromiumWindow | undefined): void {
    const ignore = parents.values().some((held) => held === parent);
    parent?.target?.page.tell('Input.setIgnoreInputEvents', { ignore });
  }

  /** What the page answered; null when it was dismissed. */
  async function run({ title, over }: Placing, markup: string): Promise<unknown> {
    const system = await ready();
    const parent = system.openWindows.values().find((window) => window === over);
    const bounds = { width: DIALOG_WIDTH, height: 200 };
    const window = system.create({
      role: `dialog-${++lastNumber}`,
      profile: '',
      title,
      bounds,
      alwaysOnTop: 'floating',
    });
    parents.set(window, parent);
    holdStill(parent);
    parent?.on('closed', () => window.destroy());
    window.on('pageGone', () => window.destroy());
    try {
      await window.loadMarkup(markup);
      const { result } = await window.target!.page.call('Runtime.evaluate', {
        expression: 'document.body.offsetHeight',
      });
      const behind = parent?.visible ? parent.bounds() : system.primaryDisplay.workArea;
      window.setBounds(centredIn(behind, { ...bounds, height: Number(result.value) }));
      window.show();
      return await answerOf(window);
    } catch (error) {
      if (window.destroyed) return null;
      throw error;
    } finally {
      window.destroy();
      parents.delete(window);
      holdStill(parent);
    }
  }

  async function ask(notice: Notice): Promise<number> {
    const pressed = await run(notice, questionPage(notice));
    return typeof pressed === 'number' ? pressed : notice.cancelButton;
  }

  async function askPath(choice: FileChoice, markup: string): Promise<string> {
    const path = await run(choice, markup);
    return typeof path === 'string' && path ? resolve(path) : '';
  }

  async function mayReplace({ title, over }: Placing, path: string): Promise<boolean> {
    const message = `“${basename(path)}”已经存在，要替换它吗？`;
    const buttons = ['替换', '取消'];
    return (await ask({ over, kind: 'warning', title, message, buttons, defaultButton: 1, cancelButton: 1 })) === 0;
  }

  const saveFile: Dialogs['saveFile'] = async (choice) => {
    const filePath = await askPath(choice, saveFilePage(choice, choice.defaultPath));
    if (existsSync(filePath) && !(await mayReplace(choice, filePath)))
      return saveFile({ ...choice, defaultPath: filePath });
    return { canceled: !filePath, filePath };
  };

  return {
    ask,
    async showError(title, detail) {
      await ask({ kind: 'error', title, message: title, detail, buttons: ['确定'], defaultButton: 0, cancelButton: 0 });
    },
    async openFile(choice) {
      const path = await askPath(choice, openFilePage(choice));
      return { canceled: !path, filePaths: path ? [path] : [] };
    },
    saveFile,
    openAddress: (address) => openAddress(address, environment),
  };
}
