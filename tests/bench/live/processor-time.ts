// The processor time that a process and all its descendants have used. Only Linux tells it this way.
import { readdirSync, readFileSync } from 'node:fs';

const MS_PER_TICK = 10;

function readProcess(pid: string) {
  try {
    // The program's name may hold spaces, so the fields are counted from its closing bracket.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ').map(Number);
    const kind = /--(?:utility-sub-type=|type=(?!utility))(\w[\w-]*)/.exec(
      readFileSync(`/proc/${pid}/cmdline`, 'utf8'),
    );
    // With the time of the children that have ended.
    const ticks = fields.slice(11, 15).reduce((sum, part) => sum + part);
    return [{ pid: Number(pid), parent: fields[1]!, kind: kind?.[1], usedMs: ticks * MS_PER_TICK }];
  } catch {
    // It has just ended.
    return [];
  }
}

/** By the kind of process: "first" for `pid` itself, "browser", and the browser's own names for its helpers. */
export function processorTimesMs(pid: number): Map<string, number> {
  const all = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap(readProcess);
  const family = all.filter((found) => found.pid === pid);
  const times = new Map<string, number>();
  for (const member of family) {
    family.push(...all.filter(({ parent }) => parent === member.pid));
    const kind = member.pid === pid ? 'first' : (member.kind ?? 'browser');
    times.set(kind, (times.get(kind) ?? 0) + member.usedMs);
  }
  return times;
}

export const totalOf = (parts: Map<string, number>) => parts.values().reduce((sum, part) => sum + part, 0);
