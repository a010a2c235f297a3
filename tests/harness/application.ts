// One run of the application, or of a small host script, in a process of its own.
import { join } from 'node:path';
import { startHelper, stopHelper } from '../../desktop/scripts/helper-process.ts';
import { repositoryRoot } from '../../desktop/scripts/repository.ts';
import { DEBUGGER_ANNOUNCEMENT } from '../../desktop/src/platform/chromium/run.ts';
import type { TestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { watchPages, type Pages } from './pages.ts';

export interface LaunchOptions {
  /** The path of a module that exports `start(platform)`, to run in place of the real host. */
  readonly script?: string;
  /** From `startTestStandIns`: the real host gets their membership service, and a network to the others. */
  readonly standIns?: TestStandIns;
  /** A packaged build to run in place of the sources. Its providers are never the stand-ins. */
  readonly executable?: string;
  /** A copy of the repository, with its pages built, to run in place of this one. */
  readonly repository?: string;
  readonly args?: readonly string[];
  /** Added to the desktop's environment, which inherits almost nothing from the test's. */
  readonly environment?: NodeJS.ProcessEnv;
}

export interface Application extends Pages {
  readonly pid: number;
  /** Settles with the exit code; null after `kill`. */
  readonly exited: Promise<number | null>;
  /** What it has printed so far: its output, then its errors. */
  output(): string;
  /** Requests an orderly shutdown and returns the exit code. */
  quit(): Promise<number | null>;
  /** Sends SIGKILL to the host process only. */
  kill(): Promise<void>;
}

function entryOf({ script, executable, standIns, repository = repositoryRoot }: LaunchOptions): string[] {
  if (executable) return [];
  if (script) return [join(repository, 'tests/harness/start-script.ts'), script];
  if (standIns) return [join(repository, 'tests/harness/start-with-stand-ins.ts'), JSON.stringify(standIns.addresses)];
  return [join(repository, 'desktop/src/start-chromium.ts')];
}

export function launchApplication(options: LaunchOptions, desktopEnvironment: NodeJS.ProcessEnv): Application {
  const { executable = process.execPath, standIns, args = [] } = options;
  const environment = {
    ...desktopEnvironment,
    MORVIK_MEMBERSHIP_URL: standIns?.membership.url,
    ...options.environment,
  };
  const host = startHelper(executable, [...entryOf(options), ...args], environment);
  let printed = '';
  host.child.stdout.setEncoding('utf8').on('data', (text: string) => (printed += text));
  const output = () => printed + host.errorOutput();

  const announcement = new RegExp(`${DEBUGGER_ANNOUNCEMENT} (\\S+)\\n`, 'g');
  function endpoints(): string[] {
    const ended = host.child.exitCode ?? host.child.signalCode;
    if (ended !== null) throw new Error(`The application has ended (${ended}):\n${output()}`);
    return Array.from(printed.matchAll(announcement), ([, endpoint]) => endpoint!);
  }

  return {
    ...watchPages(endpoints),
    pid: host.child.pid!,
    exited: host.exited,
    output,
    quit: () => stopHelper(host),
    async kill() {
      await stopHelper(host, 'SIGKILL');
    },
  };
}
