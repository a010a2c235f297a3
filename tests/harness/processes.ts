// Looking for processes that are still there.
import { readdirSync, readFileSync } from 'node:fs';

function readProcFile(pid: string, name: 'cmdline' | 'environ' | 'comm'): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8');
  } catch {
    // It has just ended, or belongs to another user.
    return '';
  }
}

/** The processes with that text on their command line or in their environment. */
export function processesWith(text: string): { pid: string; program: string }[] {
  return readdirSync('/proc')
    .filter((pid) => /^\d+$/.test(pid) && (readProcFile(pid, 'cmdline') + readProcFile(pid, 'environ')).includes(text))
    .map((pid) => ({ pid, program: readProcFile(pid, 'comm').trim() }));
}
