// The longest task on a page's main thread, from the browser's own trace. A page's observer sees only those above 50 ms.
import type { PageConnection } from './devtools.ts';

/** Times are in microseconds; `tdur` is the time in which the thread really had a processor. */
interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly dur?: number;
  readonly tdur?: number;
}

/** `own` leaves out the time in which other programs had the processor, as `longestStallMs` does for the host. */
export async function longestTaskMs(page: PageConnection, work: () => Promise<unknown>) {
  const events: TraceEvent[] = [];
  const complete = Promise.withResolvers<void>();
  page.on<{ value: TraceEvent[] }>('Tracing.dataCollected', ({ value }) => events.push(...value));
  page.on('Tracing.tracingComplete', complete.resolve);
  const includedCategories = ['disabled-by-default-devtools.timeline', 'blink.user_timing'];
  await page.call('Tracing.start', { traceConfig: { includedCategories, excludedCategories: ['*'] } });
  await page.evaluate(() => void performance.mark('this thread'));
  await work();
  await page.call('Tracing.end');
  await complete.promise;

  const thread = events.find(({ name }) => name === 'this thread')!;
  const tasks = events.filter(({ name, pid, tid }) => name === 'RunTask' && pid === thread.pid && tid === thread.tid);
  const longest = (time: 'dur' | 'tdur') => tasks.reduce((most, task) => Math.max(most, task[time] ?? 0), 0) / 1000;
  if (tasks.length === 0) throw new Error('The trace holds no task of the page');
  return { own: longest('tdur'), withOthers: longest('dur') };
}
