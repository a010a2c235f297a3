// Where the scripts, the stand-ins and the tests find the repository.
import { resolve } from 'node:path';

export const repositoryRoot = resolve(import.meta.dirname, '..', '..');
export const inRepository = (...parts: string[]) => resolve(repositoryRoot, ...parts);
