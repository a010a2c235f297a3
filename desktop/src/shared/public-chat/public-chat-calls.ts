// The bridge's request members for the public chat.

export interface PublicChatCalls {
  getPublicChatConfiguration(): unknown;
  getPublicChatStatus(): unknown;
  probePublicChat(): unknown;
  setPublicChatPaused(paused: unknown): unknown;
  preparePublicChatReply(request: unknown): unknown;
  sendPreparedPublicChatReply(request: unknown): unknown;
}
