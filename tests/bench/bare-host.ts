// The yardstick for the main window's start-up: the same platform and the same kind of window, with an empty page.
import type { Platform } from '../../desktop/src/platform/platform.ts';
import { STARTED_MARK } from '../../desktop/src/shared/host/started-mark.ts';

export async function start({ lifecycle, windows }: Platform): Promise<void> {
  await lifecycle.ready();
  const window = windows.create({ role: 'main', profile: '', title: '', bounds: { width: 1280, height: 840 } });
  await window.loadMarkup(`<!doctype html><script>performance.mark('${STARTED_MARK}')</script>`);
  window.show();
}
