// What the form and the state say about the chosen translation service.
import { isCompanyFunded } from '../../../src/shared/membership/membership-platform-types.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { selectedOutputMode } from '../../state/form-readers.ts';
import type { ServiceReaders, SettingsPanelPorts } from '../settings-panel-types.ts';
import { isServiceReady, routeSpeaksItself } from './service-rules.ts';

export interface ChosenService extends ServiceReaders {
  /** For own keys. The host refuses a start unless this is the provider of the translation connection. */
  ownKeyProvider(): ProviderId;
  /** The platform always runs on Qwen. */
  translationProvider(): ProviderId;
  /** Null when the translation model speaks by itself. */
  separateVoiceProvider(): ProviderId | null;
}

export function createServiceReaders({
  elements,
  state: { service },
}: Pick<SettingsPanelPorts, 'elements' | 'state'>): ChosenService {
  // The methods call each other through this name and keep no copies: each call reads the form and
  // the state anew, so an answer can change between two calls.
  const readers: ChosenService = {
    isPlatformSource: () => elements.apiSource.value === 'platform',
    // Null also covers an id whose connection is no longer in the list.
    findApiConnection: (id) => service.apiConnectionState.connections.find((saved) => saved.id === id) ?? null,
    resolvedApiConnections() {
      const { translationConnectionId, voiceConnectionId } = service.apiConnectionState.resolved;
      return {
        translation: readers.findApiConnection(translationConnectionId),
        voice: readers.findApiConnection(voiceConnectionId),
      };
    },
    selectedHostedRoute: () =>
      service.hostedCatalog?.routes.find(({ id }) => id === elements.hostedRoute.value) ?? null,
    // The default is evaluated at each call, so leaving out the language means the one now chosen
    // in the form.
    isProviderVoiceRoute: (route, language = elements.language.value) =>
      routeSpeaksItself(service.hostedCatalog, route, language),
    currentPriceItems() {
      const catalog = service.hostedCatalog;
      // Else a start with an empty wallet would ask for a top-up, although it is free.
      if (!readers.isPlatformSource() || !catalog || isCompanyFunded(catalog.funding_source)) return null;
      // The direct price comes first, then the chosen route, then the first available one. A
      // select without a matching route therefore still yields a price if any route is available.
      const price =
        catalog.direct_price ?? readers.selectedHostedRoute() ?? catalog.routes.find(({ available }) => available);
      // Only the first component is read; a route without components has no price.
      return price?.components[0]?.items ?? null;
    },
    // The resolved connection outranks the form. Without one, any value of the select other than
    // `qwen` counts as Volcengine.
    ownKeyProvider: () =>
      readers.resolvedApiConnections().translation?.provider ??
      (elements.provider.value === 'qwen' ? 'qwen' : 'volcengine'),
    translationProvider: () => (readers.isPlatformSource() ? 'qwen' : readers.ownKeyProvider()),
    separateVoiceProvider() {
      const provider = readers.translationProvider();
      // Without a voice connection the translation provider speaks too. With Volcengine
      // translating and a Qwen voice connection, the answer is `qwen`.
      return provider === 'qwen' ? null : (readers.resolvedApiConnections().voice?.provider ?? provider);
    },
    // Subtitles and original sound are ruled out first, as no translated voice is heard there.
    usesProviderNativeVoice: () =>
      selectedOutputMode(elements) === 'voice' &&
      (readers.isPlatformSource()
        ? readers.isProviderVoiceRoute(readers.selectedHostedRoute())
        : readers.ownKeyProvider() === 'qwen'),
    // The saved key is looked up by the provider in `settings`, whereas the platform's readiness
    // depends on the route chosen in the form.
    isTranslationServiceReady: (settings) =>
      isServiceReady(settings, {
        ...readers.resolvedApiConnections(),
        platformReady: service.hostedCatalog?.available === true && readers.selectedHostedRoute() !== null,
        hasConnections: service.apiConnectionState.connections.length > 0,
        providerKeySaved: service.currentCredentialStatuses?.[settings.provider]?.configured === true,
      }),
  };
  return readers;
}
