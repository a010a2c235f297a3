// How much the term memory keeps, and how much of it a session and a sentence get by default.

export const MAX_MEMORY_ENTRIES = 500;
/** Counts only the pending ones. */
export const MAX_MEMORY_CANDIDATES = 500;
export const MAX_USAGE_EVENTS = 5000;
export const MAX_SOURCE_CHARS = 120;
export const MAX_TARGET_CHARS = 300;

export const DEFAULT_SESSION_ENTRY_LIMIT = 80;
export const DEFAULT_SESSION_PAYLOAD_BYTES = 16_384;
export const DEFAULT_RECALL_LIMIT = 8;
export const DEFAULT_RECALL_PAYLOAD_BYTES = 4096;
