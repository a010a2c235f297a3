// Which terms were recalled in the running session, or in the last one.
import type { MemoryUsageRecord } from '../../../src/shared/memory/session-memory-types.ts';
import { whileBusy } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { createRecordList } from '../lists/record-list.ts';
import type { PanelPort } from '../panel-ports.ts';
import { createPendingLoad } from '../pending-load.ts';
import { usageRowView } from './memory-rows.ts';

type Ports = PanelPort<'host', 'getMemoryUsage'> &
  PanelPort<'elements', 'memoryUsageList' | 'memoryUsageRefresh'> &
  PanelPort<'state', 'live'> &
  PanelPort<'messages', 'showFailure'>;

/**
 * The most hits one request asks for, and so the length of the list.
 */
const SHOWN_HITS = 80;
const REFRESH_DELAY_MS = 300;
const NO_HIT = '本场还没有命中已确认专用词。';
const NO_SESSION = '开播后可在这里查看哪些专用词被命中，以及译文中是否出现目标译法。';

export function createMemoryUsage({ host, elements, state: { live }, messages }: Ports) {
  const keyOf = ({ id }: MemoryUsageRecord) => String(id);
  const list = createRecordList(elements.memoryUsageList, { keyOf, view: usageRowView });

  async function loadMemoryUsage(): Promise<void> {
    // Between sessions the running id is empty and the last session's hits stay on view. If
    // neither id is set, no session is named in the request, and an empty list explains when hits
    // will appear.
    const sessionId = live.runtimeSessionId || live.lastRuntimeSessionId;
    try {
      const records = await host.getMemoryUsage({ ...(sessionId && { sessionId }), limit: SHOWN_HITS });
      // The second argument is the text for an empty list: a session without hits reads
      // differently from no session at all.
      list.draw(records, sessionId ? NO_HIT : NO_SESSION);
    } catch (error) {
      // Failures end here, so the delayed refresh and the button can both call this without
      // handling errors. A failed request leaves the rows drawn before.
      messages.showFailure(error, '无法读取本场记忆记录');
    }
  }

  return {
    loadMemoryUsage,
    scheduleMemoryUsageRefresh: createPendingLoad(loadMemoryUsage, REFRESH_DELAY_MS).schedule,
    listeners: [
      on(elements.memoryUsageRefresh, 'click', () => whileBusy(elements.memoryUsageRefresh, loadMemoryUsage)),
    ],
  };
}
