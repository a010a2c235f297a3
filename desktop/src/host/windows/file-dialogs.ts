// The dialogs in which the seller picks a file to import or names a file to export.
import { join } from 'node:path';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Dialogs, Lifecycle, PageWindow } from '../../platform/platform.ts';

export interface FileDialogOptions {
  readonly platform: {
    readonly dialogs: Pick<Dialogs, 'openFile' | 'saveFile'>;
    readonly lifecycle: Pick<Lifecycle, 'documents'>;
  };
  /**
   * Asked at each dialog, so the window is the one that exists then.
   */
  readonly mainWindow: () => PageWindow | null;
  readonly now?: () => number;
}

export function createFileDialogs({ platform, mainWindow, now = Date.now }: FileDialogOptions): FileDialogs {
  return {
    async chooseFileToOpen(request) {
      const { canceled, filePaths } = await platform.dialogs.openFile({ ...request, over: mainWindow() });
      // Cancelling wins over any path in the answer; an empty list or an empty path also gives
      // undefined.
      return canceled ? undefined : filePaths[0] || undefined;
    },
    async chooseFileToSave({ fileName, ...request }) {
      // A name given as a function receives the UTC date as YYYY-MM-DD, the first ten characters
      // of the ISO text, such as 2026-02-28.
      const name = typeof fileName === 'string' ? fileName : fileName(new Date(now()).toISOString().slice(0, 10));
      const defaultPath = join(platform.lifecycle.documents, name);
      const { canceled, filePath } = await platform.dialogs.saveFile({ ...request, defaultPath, over: mainWindow() });
      return canceled ? undefined : filePath || undefined;
    },
  };
}
