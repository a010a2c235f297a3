// What documents cost the host: reading each format, refusing a bomb, and verifying a model of the real size.
import { mkdtempDisposableSync, readFileSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { parseIsolated } from '../../../desktop/src/product-knowledge/documents/parse-isolated.ts';
import { officeFile, pdfBomb } from '../../../desktop/src/product-knowledge/documents/testing/made-documents.ts';
import { createLocalAi } from '../../../desktop/src/product-knowledge/local-ai/product-local-ai.ts';
import { errorMessage } from '../../../desktop/src/shared/errors.ts';
import { layOutRuntime } from '../../../stand-ins/local-ai/runtime-folder.ts';
import { report } from '../figures.ts';
import { longestStallMs } from '../stalls.ts';

const MODEL_BYTES = 2.5e9;

async function measure(what: string, work: () => Promise<unknown>): Promise<void> {
  const start = performance.now();
  const { own } = await longestStallMs(work);
  report(what, performance.now() - start, 'ms');
  report('  its longest stall', own, 'ms');
}

for (const name of ['leaflet.docx', 'terms.xlsx', 'leaflet.pdf'])
  await measure(`parsing ${name}`, () => parseIsolated(readFileSync(officeFile(name)), extname(name).slice(1)));
const bomb = pdfBomb(3000);
await measure('a PDF bomb', () => parseIsolated(bomb, 'pdf').catch((error) => console.log(`  ${errorMessage(error)}`)));

using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-bench-'));
const { runtimeDir, manifest } = await layOutRuntime(folder.path);
// A sparse file of the pinned size. Its digest is wrong, which shows only when all of it has been hashed.
truncateSync(join(runtimeDir, manifest.layout.model), MODEL_BYTES);
const { getAvailability } = createLocalAi({ ...manifest, model: { ...manifest.model, bytes: MODEL_BYTES } });
await measure('a status query that hashes 2.5 GB (aim for its stall: 50)', () => getAvailability(runtimeDir));
