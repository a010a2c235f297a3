// `npm run pin-local-ai -- FOLDER`: fills the local AI's manifest with the sizes and digests of the real files.
// FOLDER holds the three downloads in `downloads`, the two archives unpacked as the manifest's `layout` says, and
// `addresses.json`: for each of `ocr`, `llama` and `model`, its release page (`source`) and its download (`url`).
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../src/base/replace-file.ts';
import { DOWNLOADS } from '../src/product-knowledge/local-ai/manifest.ts';
import { pinManifest } from '../src/product-knowledge/local-ai/pinning.ts';
import { matching, readOrRefuse, record } from '../src/shared/readers.ts';
import { recordOf } from '../src/shared/values.ts';
import { LOCAL_AI_MANIFEST } from './packaging/document-reader.ts';
import { inRepository } from './repository.ts';

const [folder] = process.argv.slice(2);
if (!folder) throw new Error('Name the folder with the downloads; the top of this script says what it holds.');

const httpsAddress = matching(/^https:\/\/\S+$/);
const addresses = readOrRefuse(
  record(recordOf(DOWNLOADS, () => record({ source: httpsAddress, url: httpsAddress }))),
  JSON.parse(readFileSync(join(folder, 'addresses.json'), 'utf8')),
  () => new Error('addresses.json needs an HTTPS `source` and `url` for each of `ocr`, `llama` and `model`.'),
);
const manifest = await pinManifest(folder, addresses);
await replaceFile(inRepository(LOCAL_AI_MANIFEST), `${JSON.stringify(manifest, null, 2)}\n`);
console.log(`Pinned. Commit ${LOCAL_AI_MANIFEST}.`);
