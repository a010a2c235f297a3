// Parses a document by its extension. Only the reader process may import this folder: it loads the format libraries.
import type { ParsedDocument } from '../reader-messages.ts';
import { DocumentContent } from './document-content.ts';

export async function parseDocument(bytes: Uint8Array, extension: string): Promise<ParsedDocument> {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const content = new DocumentContent();
  // Each library takes a while to load, so a document loads only its own.
  if (extension === 'pdf') {
    const { readPdf } = await import('./pdf.ts');
    await readPdf(file, content);
  } else if (/^(doc|xls)x?$/.test(extension)) {
    const { readOffice } = await import('./office.ts');
    await readOffice(file, extension, content);
  } else {
    await content.addImage('图片文字', file);
  }
  return content.result();
}
