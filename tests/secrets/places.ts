// Collects everything that the application wrote or sent, under the name of the place where it arrived.
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { sha256Digest } from '../../desktop/src/base/digest.ts';
import { createProtectedStrings } from '../../desktop/src/platform/chromium/protected-strings.ts';
import { errorCode } from '../../desktop/src/shared/errors.ts';
import type { TestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';

/** Skips what the running application removes meanwhile. */
function unlessGone<Result>(read: () => Result[]): Result[] {
  try {
    return read();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

function filesBelow(folder: string): { path: string; bytes: Buffer }[] {
  return unlessGone(() => readdirSync(folder, { withFileTypes: true })).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return filesBelow(path);
    return entry.isFile() ? unlessGone(() => [{ path, bytes: readFileSync(path) }]) : [];
  });
}

export class Places {
  /** Every content that each place has had, by its digest. */
  readonly #contents = new Map<string, Map<string, Buffer>>();

  add(place: string, ...contents: (string | Buffer)[]): void {
    const known = this.#contents.get(place) ?? new Map<string, Buffer>();
    for (const content of contents) known.set(sha256Digest(content), Buffer.from(content));
    this.#contents.set(place, known);
  }

  /** Each file is a place, named by its path below the folder. */
  addFiles(folder: string): void {
    for (const { path, bytes } of filesBelow(folder)) this.add(relative(folder, path), bytes);
  }

  /** What the application's own key opens in a file is a place of its own: "decrypted" and the file's path. */
  async addDecrypted(userData: string): Promise<void> {
    const { decrypt } = createProtectedStrings(() => userData);
    for (const { path, bytes } of filesBelow(userData).filter((file) => !file.path.includes('/pages/'))) {
      const encoded = bytes.toString('latin1').match(/[\w+/-]{40,}/g) ?? [];
      const tries = await Promise.allSettled(
        [bytes, ...encoded.map((text) => Buffer.from(text, 'base64'))].map(decrypt),
      );
      for (const tried of tries)
        if (tried.status === 'fulfilled') this.add(`decrypted ${relative(userData, path)}`, tried.value);
    }
  }

  /** The two models of the text service get different keys, so each is a place. */
  addRequests({ qwen, volcengineAst, seedTts, text, chatRelay }: TestStandIns): void {
    for (const [name, { connections }] of Object.entries({ qwen, volcengineAst, seedTts }))
      for (const { url, headers, frames } of connections)
        this.add(`peer ${name}`, JSON.stringify([url, headers]), Buffer.concat(frames));
    for (const request of text.requests) this.add(`peer ${String(request.body.model)}`, JSON.stringify(request));
    this.add('peer chatRelay', JSON.stringify([chatRelay.dials, chatRelay.requests]));
  }

  names(): string[] {
    return [...this.#contents.keys()];
  }

  /** Returns the first hit of each place that has one. */
  search(find: (bytes: Buffer) => string | undefined): Map<string, string> {
    const hits = new Map<string, string>();
    for (const [place, contents] of this.#contents) {
      const hit = contents.values().map(find).find(Boolean);
      if (hit) hits.set(place, hit);
    }
    return hits;
  }
}
