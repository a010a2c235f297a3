// Looking for processes that are still there.
import { readdirSync, readFileSync } from 'node:fs';

function factOf(pid: string, name: 'cmdline' | 'environ' | 'comm'): string {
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
    .filter((pid) => /^\d+$/.test(pid) && (factOf(pid, 'cmdline') + factOf(pid, 'environ')).includes(text))
    .map((pid) => ({ pid, program: factOf(pid, 'comm').trim() }));
}
