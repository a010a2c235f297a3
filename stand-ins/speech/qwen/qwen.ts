// The stand-in of Qwen's realtime services. As at the provider, they share one address and the model's name chooses.
import type { PlainRecord } from '../../../desktop/src/shared/values.ts';
import { startStandIn, type Service, type StandIn, type StandInOptions } from '../server.ts';
import { decodeEvent } from './qwen-events.ts';
import { qwenTranslation } from './qwen-translation.ts';
import { qwenTts } from './qwen-tts.ts';

export type QwenStandIn = StandIn<PlainRecord>;

const qwen: Service<PlainRecord> = {
  path: '/api-ws/v1/realtime',
  keyOf: (headers) => headers.authorization?.match(/^Bearer (.+)$/)?.[1],
  decode: decodeEvent,
  audioOf: ({ audio }) => (typeof audio === 'string' ? Buffer.from(audio, 'base64') : undefined),
  converse(call) {
    const model = call.url.searchParams.get('model') ?? '';
    return model.includes('tts') ? qwenTts(call, model) : qwenTranslation(call, model);
  },
};

export const startQwen = (options: StandInOptions = {}): Promise<QwenStandIn> => startStandIn(qwen, options);
