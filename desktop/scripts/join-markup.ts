// Joins a page from its partials, so that each panel's markup can lie beside its code.
import { readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';

const INCLUDE = /<!-- include (\S+) -->/g;

/** Replaces each `<!-- include ./partial.html -->` by that file, which may include others. Paths are relative. */
export function joinMarkup(file: string): string {
  return readFileSync(file, 'utf8').replace(INCLUDE, (_comment, partial: string) =>
    joinMarkup(resolve(dirname(file), partial)).trim(),
  );
}
