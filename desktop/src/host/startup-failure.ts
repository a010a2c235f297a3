// The end of a start-up that has failed, at whichever step.
import { win32 } from 'node:path';
import { redactSecrets } from '../base/redaction.ts';
import type { TestModes } from '../qa/modes/test-modes.ts';
import { errorMessage } from '../shared/errors.ts';
import { DISK_FULL } from '../shared/host/storage-messages.ts';
import { asRecord, textOf } from '../shared/values.ts';
import { appName } from './about-application.ts';
import type { HostState } from './host-state.ts';

/** The name alone: the log takes every path out of a message. */
function failedFile(error: unknown): string {
  const { path, dest, cause } = asRecord(error);
  return win32.basename(textOf(dest ?? path)) || (cause ? failedFile(cause) : '');
}

function adviceOn(error: unknown): string {
  if (DISK_FULL.test(errorMessage(error)))
    return '磁盘空间不足，软件无法启动。请清理磁盘后重新打开，已保存的内容不受影响。';
  const file = failedFile(error);
  const advice = '软件未能启动，请重启电脑后再打开；仍无法启动时，请保留本机数据并联系客服。';
  return file ? `${advice}出错的文件：${file}` : advice;
}

/** The reason is printed for whoever ran the command, and logged if the log already exists. A seller gets the advice. */
export async function handleStartupFailure(
  host: HostState,
  modes: TestModes | null,
  error: unknown,
  advice = adviceOn(error),
): Promise<void> {
  const { platform, process, log } = host;
  const message = errorMessage(error);
  log('app.startup_failed', { message, file: failedFile(error) });
  process.stderr.write(`${redactSecrets(message)}\n`);
  modes?.writeFailureRecord(error, platform.lifecycle);
  process.exitCode = 1;
  // An isolated folder is that of a release test, which may show its window and has nobody to close the box.
  const sellerWaits = modes && !modes.userData && !modes.mainWindowHidden && !host.quitting;
  // The box may fail for the same reason as the start, which must end all the same.
  if (sellerWaits) await Promise.allSettled([platform.dialogs.showError(appName, advice)]);
  platform.lifecycle.quit();
}
