// A test's own page in a real window with the main page's rights: the microphone, the outputs, sockets to loopback.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { bundle, bundleBridges } from '../../desktop/scripts/build.ts';
import type { PageWindow } from '../../desktop/src/platform/platform.ts';
import type { Size } from '../../desktop/src/shared/geometry.ts';
import { isLoopbackHostname } from '../../desktop/src/shared/loopback.ts';
import type { OpenPlatform } from './open-platform.ts';

export interface TestPageOptions {
  /** The path of a TypeScript module. Its exports become the page's global `testPage`. */
  readonly script: string;
  /** The path of a page that loads `page.js`; without one the body is empty. */
  readonly markup?: string;
  /** The path of a bridge script's source; answer its requests through `platform.messaging`. */
  readonly bridge?: string;
  readonly size?: Size;
}

export interface TestPage extends Pick<OpenPlatform, 'platform' | 'close'> {
  readonly page: Page;
  readonly window: PageWindow;
}

const EMPTY_PAGE = '<!doctype html><meta charset="utf-8"><title>测试页</title><body><script src="page.js"></script>';

/** Builds a bridge script's source into `folder`, and returns the path that a window takes as `bridge`. */
export async function buildBridge(source: string, folder: string): Promise<string> {
  await bundleBridges([source], folder);
  return join(folder, source.replace(/^.*[\\/]|\.ts$/g, '') + '.js');
}

export async function openTestPage(opened: OpenPlatform, folder: string, options: TestPageOptions): Promise<TestPage> {
  const { platform, close } = opened;
  const file = join(folder, 'index.html');
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, options.markup ? readFileSync(options.markup) : EMPTY_PAGE);
  await bundle({ entryPoints: [options.script], outfile: join(folder, 'page.js'), globalName: 'testPage' });

  platform.profiles.setRules('', {
    allowMicrophone: ({ window }) => window.role === 'main',
    allowRequest: (address) => isLoopbackHostname(new URL(address).hostname),
  });
  const window = platform.windows.create({
    role: 'main',
    profile: '',
    title: '测试页',
    bounds: options.size ?? { width: 1280, height: 840 },
    bridge: options.bridge && (await buildBridge(options.bridge, join(folder, 'bridges'))),
  });
  await window.load(file);
  window.show();
  return { page: await opened.page('main'), window, platform, close };
}
