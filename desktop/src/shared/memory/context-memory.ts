// What the main window learns of the context memory ("本场记忆"). The key is never part of it.
import { PROVIDER_HOSTS } from '../providers/provider-hosts.ts';
import type { LiveContextOutcome } from './session-memory-types.ts';

/** The model whose tokenizer ships with the application. */
export const CONTEXT_TEXT_MODEL = 'qwen3-30b-a3b-instruct-2507';

const endpointOn = (host: string) => `https://${host}/compatible-mode/v1/chat/completions`;

export const DEFAULT_CONTEXT_ENDPOINT = endpointOn(PROVIDER_HOSTS.dashscopeMainland);

/** Where that model is offered. A region's id is its endpoint. */
export const CONTEXT_REGIONS = [
  { id: DEFAULT_CONTEXT_ENDPOINT, label: '中国内地' },
  { id: endpointOn(PROVIDER_HOSTS.dashscopeInternational), label: '新加坡' },
  { id: endpointOn(PROVIDER_HOSTS.dashscopeUnitedStates), label: '美国' },
] as const;

export const CONTEXT_MEMORY_BUSY = '请先安全停止同传，并完成当前本场记忆操作';

export type ContextMemoryState = 'disabled' | 'idle' | 'preparing' | 'ready' | 'unconfigured' | 'failed';

export interface ContextMemoryStatusRecord {
  /** The running session's sentences are being collected. */
  readonly active: boolean;
  readonly state: ContextMemoryState;
  readonly bufferCount: number;
  readonly factCount: number;
  readonly inFlight: boolean;
  readonly lastOutcome: LiveContextOutcome;
  readonly omittedSourceCount: number;
  readonly failedBatchCount: number;
}

export interface ContextMemoryConfigurationRecord {
  /** The signed-in member has opted in. */
  readonly enabled: boolean;
  /** A valid connection is stored for that member. */
  readonly configured: boolean;
  readonly endpoint: string;
  readonly model: string;
  readonly status: ContextMemoryStatusRecord;
}

export interface ContextTextConnection {
  readonly endpoint: string;
  readonly model: string;
  readonly apiKey: string;
}

export interface ContextConnectionCheck {
  readonly outcome: 'passed';
  readonly actualProviderCall: true;
  readonly latencyMs: number;
  /** Both are null when the service reported no usage. */
  readonly promptTokens: number | null;
  readonly completionTokens: number | null;
}
