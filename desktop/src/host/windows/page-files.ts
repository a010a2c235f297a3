// Where the build leaves what the windows load.
import { join } from 'node:path';
import type { Lifecycle } from '../../platform/platform.ts';

export function pageFiles({ appPath }: Pick<Lifecycle, 'appPath'>) {
  const built = (...parts: string[]) => join(appPath, 'desktop', 'build', ...parts);
  return {
    icon: built('pages', 'app-icon.png'),
    mainPage: built('pages', 'index.html'),
    overlayPage: built('pages', 'overlay.html'),
    agreementPage: built('pages', 'startup-privacy.html'),
    productUiScript: built('pages', 'product-ui.js'),
    hostBridge: built('bridges', 'host-bridge.js'),
    agreementBridge: built('bridges', 'startup-privacy-bridge.js'),
  };
}
