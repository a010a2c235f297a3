// How a Qwen session with the default settings sets up the player of the provider's own voice.
import { providerVoicePolicy } from '../../session/session-policy.ts';

export const liveProviderVoice = { ...providerVoicePolicy, subtitleOnlyQueuedAudioMs: 5000, streamingAudio: true };
