// The bridge's request members for the public chat.
import type * as Replies from './public-chat-replies.ts';
import type { PublicChatConfiguration } from './public-chat-settings.ts';
import type { PublicChatPreflightResult, PublicChatStatus } from './public-chat-status.ts';

/**
 * Pairs each request with its argument and result. A manual reply takes two calls:
 * preparePublicChatReply returns a preview with a `previewId`, and sendPreparedPublicChatReply
 * then takes a request carrying that id, or a bare string.
 */
export interface PublicChatCalls {
  getPublicChatConfiguration(): PublicChatConfiguration;
  getPublicChatStatus(): PublicChatStatus;
  probePublicChat(): PublicChatPreflightResult;
  setPublicChatPaused(paused: boolean): PublicChatStatus;
  preparePublicChatReply(request: Replies.ManualReplyRequest): Replies.PublicChatReplyPreview;
  sendPreparedPublicChatReply(request: Replies.PreparedReplyRequest | string): Replies.ManualReplyReceipt;
}
