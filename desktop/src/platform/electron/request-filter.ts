// Which requests of a page Electron may carry out. Pages are loaded from `file:`, so they could read any other file.
import { isAbsolute, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { PageRules } from '../platform.ts';

function isFileInside(folder: string, address: string): boolean {
  try {
    const path = relative(folder, fileURLToPath(address));
    // The relative path to another drive or machine is an absolute one.
    return !isAbsolute(path) && path.split(sep)[0] !== '..';
  } catch {
    // An encoded separator or a malformed escape: none of our files has such an address.
    return false;
  }
}

export function isRequestAllowed(address: string, appPath: string, rules: PageRules | undefined): boolean {
  if (/^file:/i.test(address)) return isFileInside(appPath, address);
  if (/^(?:http|ws)s?:/i.test(address)) return rules?.allowRequest(address) ?? false;
  // `data:` and `blob:` reach neither the disk nor the network.
  return true;
}
