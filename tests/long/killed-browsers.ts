// Kills a starting host at 100 moments of its first seconds: no browser may stay, and the next start must work.
import { startDesktop } from '../harness/desktop.ts';
import { killWhileStarting } from '../platform/kills.ts';

const momentsMs = Array.from({ length: 100 }, (_, index) => 20 * index);
const desktop = await startDesktop();
await killWhileStarting(desktop, momentsMs).finally(desktop.close);
console.log(`${momentsMs.length} kills left no browser behind, and the next start opened its window.`);
