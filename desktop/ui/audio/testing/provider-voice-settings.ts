// How a live session sets up the player of the provider's own voice.

export const liveProviderVoice = {
  subtitleOnlyQueuedAudioMs: 5000,
  directPresentation: true,
  streamingAudio: true,
  catchupPlayback: true,
  sentenceDoneTimeoutMs: 15_000,
  maxSentenceDurationMs: 120_000,
  translationGateTimeoutMs: 3600,
};
