// Where the reader process starts. A bundled host gets another text for this file: see `scripts/packaging/document-reader.ts`.
import { join } from 'node:path';

export const READER_ENTRY = join(import.meta.dirname, 'reader-process.ts');
