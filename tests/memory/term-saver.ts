// The host that `memory-kills.ts` kills: its page saves terms without end, and prints each save that was answered.
import { writeSync } from 'node:fs';
import { start } from '../../desktop/src/host/main.ts';
import { acceptAgreement, hostProcess } from '../../desktop/src/host/testing/started-host.ts';
import { term } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { createMemoryPlatform } from '../../desktop/src/platform/testing/memory-platform.ts';

const [userData = '', appPath = '', first] = process.argv.slice(2);
acceptAgreement(userData);
const platform = createMemoryPlatform({ userData, appPath });
await start(platform, { process: hostProcess() });
for (let number = Number(first); ; number++) {
  await platform.window('main')!.request('upsertMemory', term(`商品${number % 100}`, `item ${number}`));
  writeSync(process.stdout.fd, `${number}\n`);
}
