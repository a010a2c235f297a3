// The Seed TTS client for a configuration and a target language, as relay and probe both need it.
import type { Log } from '../../base/log.ts';
import type { Dial } from '../../base/network.ts';
import { buildVolcengineTtsUrl } from '../../shared/providers/provider-configs.ts';
import { VOLCENGINE_TTS_EXPLICIT_LANGUAGES } from '../../shared/providers/provider-languages.ts';
import type { Credentials, VolcengineConfig } from '../../shared/providers/provider-types.ts';
import { TTS_SAMPLE_RATE } from '../../shared/providers/realtime-events.ts';
import { volcengineTtsVoice } from '../catalog/provider-catalog.ts';
import type { Timing } from '../provider-socket.ts';
import { PersistentVolcengineTtsClient, type VolcengineTtsClientOptions } from '../volcengine/volcengine-tts-client.ts';

/**
 * The four methods that users of `seedTtsFor` can rely on. `Pick` leaves out the private parts of
 * the class, so a plain object with these methods will do as a substitute.
 */
export type TtsClient = Pick<PersistentVolcengineTtsClient, 'connect' | 'synthesize' | 'close' | 'abort'>;
export type CreateTtsClient = (options: VolcengineTtsClientOptions) => TtsClient;

export interface SeedTtsOptions extends Timing {
  readonly config: VolcengineConfig;
  readonly credentials: Credentials;
  readonly targetLanguage: string;
  readonly logger?: Log;
  readonly createTtsClient?: CreateTtsClient;
  readonly socketFactory?: Dial;
  readonly onProviderFrame?: () => void;
}

/**
 * Does not call `connect`: connecting the client, and closing it later, is left to the caller.
 * Credentials, logger, dialling, timing and the frame callback travel untouched in `passedOn`; an
 * option that the caller omits is absent there too, not set to undefined.
 */
export function seedTtsFor({
  config,
  targetLanguage,
  createTtsClient = (options) => new PersistentVolcengineTtsClient(options),
  ...passedOn
}: SeedTtsOptions): { speaker: string; ttsClient: TtsClient } {
  const speaker = volcengineTtsVoice(targetLanguage, config.ttsVoice);
  const endpoint = buildVolcengineTtsUrl(config);
  const resourceId = config.ttsResourceId;
  // A language without an entry gives undefined, and the client is created with that.
  const explicitLanguage = VOLCENGINE_TTS_EXPLICIT_LANGUAGES.get(targetLanguage);
  const voice = { speaker, explicitLanguage, sampleRate: TTS_SAMPLE_RATE };
  return { speaker, ttsClient: createTtsClient({ endpoint, resourceId, ...voice, ...passedOn }) };
}
