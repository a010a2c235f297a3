// The portable program runs from a copy in the temporary folder, which its launcher removes at the end. A power cut or the
// task manager ends the launcher too, and hundreds of megabytes would stay behind each time.
import { existsSync } from 'node:fs';
import { readdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

const LAUNCH_FOLDER = /^ns\w+\.tmp$/i;

/** `executable` is the running program in its copy: `ns….tmp\app` below the temporary folder. */
export async function removeAbandonedCopies(executable: string): Promise<void> {
  const own = dirname(dirname(executable));
  const others = (await readdir(dirname(own))).filter((name) => LAUNCH_FOLDER.test(name) && name !== basename(own));
  for (const folder of others.map((name) => join(dirname(own), name))) {
    const [copy, abandoned] = [join(folder, 'app'), join(folder, 'abandoned')];
    try {
      // A launcher and its program both work in the copy, and Windows renames no folder in which somebody works.
      if (existsSync(join(copy, basename(executable)))) await rename(copy, abandoned);
      if (existsSync(abandoned)) await rm(folder, { recursive: true });
    } catch {
      // In use. The next start tries again.
    }
  }
}
