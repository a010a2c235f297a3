// The Chromium platform inside the test's own process, where the test holds the windows as a host would.
import { repositoryRoot } from '../../desktop/scripts/repository.ts';
import { createChromiumPlatform } from '../../desktop/src/platform/chromium/platform.ts';
import type { Platform } from '../../desktop/src/platform/platform.ts';
import { watchPages, type Pages } from './pages.ts';

export interface OpenPlatform extends Pages {
  readonly platform: Platform;
  /** Settles when a real host's process would have ended. */
  readonly exited: Promise<void>;
  /** Ends the browsers without asking `quitRequested`. */
  close(): Promise<void>;
}

export async function openPlatform(environment: NodeJS.ProcessEnv): Promise<OpenPlatform> {
  const endpoints: string[] = [];
  const exit = Promise.withResolvers<void>();
  const { close, ...platform } = createChromiumPlatform({
    application: { name: 'tingfan-test', version: '1.0.0', appPath: repositoryRoot },
    environment,
    onDebugger: (endpoint) => endpoints.push(endpoint),
    restart() {},
    exit: exit.resolve,
  });
  await platform.lifecycle.ready();
  return { ...watchPages(() => endpoints), platform, exited: exit.promise, close };
}
