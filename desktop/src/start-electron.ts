// The entry of the Windows build. Under plain Node, importing Electron would try to download it.
import { start } from './host/main.ts';
import { createElectronPlatform } from './platform/electron/platform.ts';

void start(createElectronPlatform());
