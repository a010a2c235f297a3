// From the audio graph's capture to what everything else works on: 16 kHz PCM16 in chunks of 100 ms, each measured.

export { classifyInputChunk, rmsDbfs, type ChunkHealth } from './chunk-health.ts';
export { CaptureContinuityMeter, PcmChunker, type ContinuitySnapshot } from './pcm-chunker.ts';
export { clampSample, floatToPcm16 } from './pcm16.ts';
export { besselI0 } from './resampling-filter.ts';
export { downmixChannels, StreamingResampler } from './streaming-resampler.ts';
