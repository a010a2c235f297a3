// The last snapshots of the host's stores. Each is kept by its panel's apply function, and read by session and shell.
import type { BridgeMember, ReplyOf } from '../../../src/shared/bridge/bridge-sides.ts';

/** Null until the start-up has applied it. */
type Kept<Member extends BridgeMember> = ReplyOf<Member> | null;

export class StoresRecord {
  currentMemory: Kept<'getMemory'> = null;
  currentProductKnowledge: Kept<'getProductKnowledge'> = null;
  currentMarketCompliance: Kept<'getMarketCompliance'> = null;
  currentPublicChatStatus: Kept<'getPublicChatStatus'> = null;

  keepMemory(snapshot: ReplyOf<'getMemory'>): void {
    this.currentMemory = snapshot;
  }

  keepProductKnowledge(snapshot: ReplyOf<'getProductKnowledge'>): void {
    this.currentProductKnowledge = snapshot;
  }

  keepMarketCompliance(snapshot: ReplyOf<'getMarketCompliance'>): void {
    this.currentMarketCompliance = snapshot;
  }

  keepPublicChatStatus(chatStatus: ReplyOf<'getPublicChatStatus'>): void {
    this.currentPublicChatStatus = chatStatus;
  }
}
