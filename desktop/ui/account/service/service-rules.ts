// The rules about connections and platform routes. They read no element.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { HostedCatalog, RoutePrice } from '../../../src/shared/membership/membership-platform-types.ts';
import type { ApiConnection } from '../../../src/shared/providers/provider-types.ts';
import { QWEN38_MODEL } from '../../../src/shared/providers/realtime-events.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import type { ConnectionPlan } from '../../state/records/live-record.ts';

const UUID_SHAPE = /^[0-9a-f]{8}-[0-9a-f-]{27}$/i;
const SPEAKING_MODELS = [
  QWEN38_MODEL,
  'qwen3.5-livetranslate-flash-realtime',
  'qwen3.5-livetranslate-flash-realtime-2026-05-19',
];

export function apiConnectionLabel({ name, provider }: Pick<ApiConnection, 'name' | 'provider'>): string {
  return UUID_SHAPE.test(name) ? `${providerDisplayName(provider)} · 已配置服务` : name;
}

const translationOf = (route: RoutePrice | null) => route?.components.find(({ purpose }) => purpose === 'translation');

/** Whether the route's translation model speaks this language itself. */
export function routeSpeaksItself(catalog: HostedCatalog | null, route: RoutePrice | null, language: string): boolean {
  const translation = translationOf(route);
  if (!catalog || !route || !translation) return false;
  const capability = catalog.capabilities.qwen.translation;
  const { components } = route;
  return (
    capability.upstream_output_modes.includes('audio') &&
    capability.audio_target_languages.includes(language) &&
    (components.length === 1 || (components.length === 2 && components.some(({ purpose }) => purpose === 'tts'))) &&
    SPEAKING_MODELS.includes(translation.model) &&
    translation.items.some(({ item }) => item === 'audio_output_token')
  );
}

/** The routes on which this version can start a session: the priced, direct one of its model. */
export function usableRoutes({ available, routes, direct_price: price }: HostedCatalog): HostedCatalog['routes'] {
  if (!available || !price || translationOf(price)?.model !== QWEN38_MODEL) return [];
  return routes.filter((route) => route.available && route.route_id === price.route_id);
}

export interface ServiceFacts extends ConnectionPlan {
  /** The catalog is available, and one of its routes is chosen. */
  readonly platformReady: boolean;
  readonly hasConnections: boolean;
  /** Of the settings' provider, outside any connection. */
  readonly providerKeySaved: boolean;
}

export function isServiceReady(
  settings: Pick<Settings, 'apiSource' | 'connectionMode' | 'outputMode'>,
  facts: ServiceFacts,
): boolean {
  if (settings.outputMode === 'original') return true;
  if (settings.apiSource === 'platform') return facts.platformReady;
  if (settings.connectionMode === 'proxy') return true;
  if (!facts.hasConnections) return facts.providerKeySaved;
  return connectionsInUse(facts, settings).every((connection) => connection?.credentialStatus.configured);
}

/** The connections that a session dials. Qwen speaks by itself, so it needs none for the voice. */
export function connectionsInUse({ translation, voice }: ConnectionPlan, { outputMode }: Pick<Settings, 'outputMode'>) {
  return outputMode === 'voice' && translation?.provider !== 'qwen' ? [translation, voice] : [translation];
}
