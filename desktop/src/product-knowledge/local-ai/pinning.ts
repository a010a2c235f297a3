// Measures the files of a complete runtime folder, to fill in the manifest. The application never does this itself.
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { digestFile } from '../../base/digest.ts';
import { DOWNLOADS, SHIPPED_MANIFEST, type LocalAiManifest, type Pin } from './manifest.ts';

type Addresses = Readonly<Record<(typeof DOWNLOADS)[number], { readonly source: string; readonly url: string }>>;

export async function pinManifest(runtimeDir: string, addresses: Addresses): Promise<LocalAiManifest> {
  async function measure(...path: string[]): Promise<Pin> {
    // The handle is closed when measure ends, also when the digest fails.
    await using file = await open(join(runtimeDir, ...path));
    return await digestFile(file);
  }

  // A shallow copy is enough, since the loop replaces whole entries and does not change the
  // shipped ones in place.
  const manifest = { ...SHIPPED_MANIFEST };
  for (const name of DOWNLOADS)
    manifest[name] = { ...manifest[name], ...addresses[name], ...(await measure('downloads', manifest[name].file)) };
  // These files are measured at the same time, and one that cannot be read makes the whole pinning
  // fail.
  const files = manifest.runtimeFiles.map(async (file) => ({ ...file, ...(await measure(file.path)) }));
  return { ...manifest, runtimeFiles: await Promise.all(files) };
}
