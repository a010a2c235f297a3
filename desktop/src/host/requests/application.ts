// The bridge handlers for the application itself: the start-up record, updates, and what ships with it.
import { readFile } from 'node:fs/promises';
import { qwen38VoiceSampleFile } from '../../providers/catalog/qwen38-voices.ts';
import type { TestModes } from '../../qa/modes/test-modes.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices } from '../services.ts';
import { openUpdateDownload } from '../updates/update-check.ts';
import { getBootstrap } from './start-up-record.ts';

/**
 * Some members are wrapped in a function and others are handed over as they are. Wrapped ones take
 * their arguments from here, so nothing that the page sends can reach `getBootstrap` or replace
 * the function that opens an address.
 */
export function applicationRequests(host: HostState, services: HostServices, modes: TestModes) {
  const { lifecycle, dialogs } = host.platform;
  return {
    getBootstrap: () => getBootstrap(host, services, modes),
    getUpdateStatus: services.updateChecker.getStatus,
    checkForUpdates: services.updateChecker.checkManually,
    openUpdateDownload: () => openUpdateDownload((address) => dialogs.openAddress(address)),

    installVirtualAudio: () => ({
      status: 'unavailable',
      message: '此版本尚未附带已核验的虚拟声卡安装程序，请联系客服协助安装。',
    }),

    nativeVoiceSample(request) {
      // The page sends a voice name and the lookup turns it into a file under `appPath`. A name
      // that yields no file is refused below, as `../voices/tina` is in the tests. The `?.` gives
      // a request without a body the same refusal instead of a TypeError.
      const file = qwen38VoiceSampleFile(request?.voice, lifecycle.appPath);
      if (!file) throw new Error('请选择可用声音。');
      return readFile(file);
    },
  } satisfies Partial<BridgeHandlers>;
}
