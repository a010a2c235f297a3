// The window's local storage. It may fail to open, or be full; neither is ever thrown at a caller.
import { parseJson } from '../../src/shared/values.ts';

/** `text` is null when nothing is stored, and also when the storage cannot be read. */
export function readLocalText(key: string): { readonly readable: boolean; readonly text: string | null } {
  try {
    return { readable: true, text: localStorage.getItem(key) };
  } catch {
    return { readable: false, text: null };
  }
}

/** The caller must check the value: it may be missing, damaged, or written by another version. */
export function readLocalJson(key: string): unknown {
  return parseJson(readLocalText(key).text ?? '');
}

/** Returns whether the text was saved. */
export function writeLocalText(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}
