// The end of a start-up that has failed, at whichever step.
import { redactSecrets } from '../base/redaction.ts';
import type { TestModes } from '../qa/modes/test-modes.ts';
import { errorMessage } from '../shared/errors.ts';
import type { HostState } from './host-state.ts';

/** Shows no window. The reason is printed for whoever ran the command, and logged if the log already exists. */
export function handleStartupFailure(
  { platform, process, log }: HostState,
  modes: TestModes | null,
  error: unknown,
): void {
  const message = errorMessage(error);
  log('app.startup_failed', { message });
  process.stderr.write(`${redactSecrets(message)}\n`);
  modes?.writeFailureRecord(error, platform.lifecycle);
  process.exitCode = 1;
  platform.lifecycle.quit();
}
