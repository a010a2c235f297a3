// Where the live-context memory may send what the seller said, and which text models may read it.
import { codedError } from '../../shared/errors.ts';
import { CONTEXT_REGIONS } from '../../shared/memory/context-memory.ts';
import { PROVIDER_HOSTS } from '../../shared/providers/provider-hosts.ts';
import { plainString } from '../../shared/text.ts';
import { asRecord } from '../../shared/values.ts';

/**
 * Holds no key: credentials are checked separately by the text client.
 */
export interface LiveContextTextConfig {
  readonly endpoint: string;
  readonly model: string;
}

/** Every allowed endpoint, with the prefix of its model names. */
const MODEL_PREFIXES = new Map([
  ...CONTEXT_REGIONS.map(({ id }) => [id, 'qwen'] as const),
  [`https://${PROVIDER_HOSTS.deepseek}/chat/completions`, 'deepseek-'],
  [`https://${PROVIDER_HOSTS.deepseek}/v1/chat/completions`, 'deepseek-'],
]);

/**
 * A word counts only as a whole part between separators or the ends of the name. So
 * 'qwen2.5-VL_7b' is caught by VL between '-' and '_', while 'Qwen-mtx' passes because mt is
 * followed by x.
 */
const SPECIAL_PURPOSE_MODEL =
  /(^|[-_.])(thinking|reasoner|vision|vl|omni|audio|tts|asr|embedding|rerank|realtime|mt)($|[-_.])/i;

function isAllowed({ endpoint, model }: LiveContextTextConfig): boolean {
  // The endpoint is looked up as an exact string, so an added path, query or trailing slash finds
  // no prefix and is refused.
  const prefix = MODEL_PREFIXES.get(endpoint);
  return (
    prefix !== undefined &&
    model.toLowerCase().startsWith(prefix) &&
    /^[\w.-]{1,128}$/.test(model) &&
    !SPECIAL_PURPOSE_MODEL.test(model)
  );
}

export function normalizeLiveContextTextConfig(input: unknown): LiveContextTextConfig {
  const { endpoint, model, ...others } = asRecord(input);
  const config = { endpoint: plainString(endpoint), model: plainString(model) };
  // Surplus keys are refused rather than ignored, so a caller must remove an apiKey before it gets
  // here.
  if (Object.keys(others).length > 0 || !isAllowed(config)) throw codedError('LIVE_CONTEXT_TEXT_CONFIG_INVALID');
  return config;
}
