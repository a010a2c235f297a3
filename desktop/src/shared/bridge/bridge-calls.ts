// What a page passes to each request member of the bridge, and what it gets back.
import type { BusinessCalls } from '../business/business-calls.ts';
import type { HostCalls } from '../host/host-calls.ts';
import type { MembershipCalls } from '../membership/membership-calls.ts';
import type { HistoryCalls } from '../memory/history-calls.ts';
import type { LiveContextCalls } from '../memory/live-context-calls.ts';
import type { MaterialsCalls } from '../memory/materials-calls.ts';
import type { MemoryCalls } from '../memory/memory-calls.ts';
import type { ProductKnowledgeCalls } from '../product-knowledge/product-knowledge-calls.ts';
import type { PublicChatCalls } from '../public-chat/public-chat-calls.ts';
import type { QaCalls } from '../qa/qa-calls.ts';
import type { SessionControlCalls } from '../session-control/session-control-calls.ts';

export interface BridgeCalls
  extends
    HostCalls,
    MembershipCalls,
    SessionControlCalls,
    MemoryCalls,
    MaterialsCalls,
    HistoryCalls,
    LiveContextCalls,
    ProductKnowledgeCalls,
    BusinessCalls,
    PublicChatCalls,
    QaCalls {}
