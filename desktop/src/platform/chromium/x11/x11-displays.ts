// The displays as the X server tells them. Asking the browser takes a window, and a quarter of a second of every start.
import type { Rectangle } from '../../../shared/geometry.ts';
import type { Display } from '../../platform.ts';
import { words, type X11Connection } from './x11-connection.ts';

const GET_MONITORS = 42;
const ONLY_ACTIVE = 1;
const UNSCALED_DPI = 96;

function within(monitor: Rectangle, [areaX, areaY, areaWidth = 0, areaHeight = 0]: readonly number[]): Rectangle {
  if (areaX === undefined || areaY === undefined) return monitor;
  const [x, y] = [Math.max(monitor.x, areaX), Math.max(monitor.y, areaY)];
  const width = Math.min(monitor.x + monitor.width, areaX + areaWidth) - x;
  const height = Math.min(monitor.y + monitor.height, areaY + areaHeight) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : monitor;
}

/** Returns the primary display first. Returns none on a scaled desktop, where only the browser knows the scale. */
export async function readX11Displays(x11: X11Connection): Promise<Display[]> {
  const [randr, resources, workArea] = await Promise.all([
    x11.extension('RANDR'),
    x11.property(x11.root, 'RESOURCE_MANAGER'),
    x11.numbers(x11.root, '_NET_WORKAREA'),
  ]);
  const dpi = Number(/^Xft\.dpi:\s*(\S+)/m.exec(String(resources))?.[1] ?? UNSCALED_DPI);
  const reply = randr && dpi === UNSCALED_DPI && (await x11.ask(randr, words(x11.root, ONLY_ACTIVE), GET_MONITORS));
  if (!reply) return [];

  const displays: Display[] = [];
  for (let record = reply.subarray(32); record.length > 0; record = record.subarray(24 + 4 * record.readUInt16LE(6))) {
    const [x, y] = [record.readInt16LE(8), record.readInt16LE(10)];
    const monitor = { x, y, width: record.readUInt16LE(12), height: record.readUInt16LE(14) };
    const isPrimary = record.readUInt8(4) === 1;
    displays[isPrimary ? 'unshift' : 'push']({
      id: String(record.readUInt32LE(0)),
      workArea: within(monitor, workArea),
    });
  }
  return displays;
}
