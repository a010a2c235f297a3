// The inputs of the two providers, by the key that each one holds.
import {
  PROVIDERS,
  type Credentials,
  type ProviderConfig,
  type ProviderConfigs,
  type ProviderId,
} from '../../../src/shared/providers/provider-types.ts';
import { plainIdentifier } from '../../../src/shared/text.ts';
import { textOf } from '../../../src/shared/values.ts';
import { setValue } from '../../dom/update.ts';
import type { UiElements } from '../../state/elements/ui-elements.ts';

type Field = HTMLInputElement | HTMLSelectElement;

const typedValues = (fields: Readonly<Record<string, Field>>) =>
  Object.entries(fields).map(([key, field]) => [key, plainIdentifier(field.value)] as const);

export function createProviderInputs(elements: UiElements) {
  // The keys are those of the provider's config, so `fill` and `read` can copy by key without a
  // table of their own. They are optional because a config may hold settings that have no input.
  const configFields: { [Provider in ProviderId]: { [Key in keyof ProviderConfigs[Provider]]?: Field } } = {
    qwen: {
      region: elements.qwenRegion,
      workspaceId: elements.qwenWorkspaceId,
      realtimeModel: elements.qwenModel,
      realtimeWsUrl: elements.qwenWsUrl,
      ttsModel: elements.qwenTtsModel,
      ttsWsUrl: elements.qwenTtsWsUrl,
      voice: elements.qwenTtsVoice,
    },
    volcengine: {
      realtimeWsUrl: elements.volcengineWsUrl,
      resourceId: elements.volcengineResourceId,
      ttsWsUrl: elements.volcengineTtsWsUrl,
      ttsResourceId: elements.volcengineTtsResourceId,
      ttsVoice: elements.volcengineTtsVoice,
    },
  };
  // Kept apart from the config fields: `fill` and `read` do not touch keys, so a secret cannot
  // slip into the settings through them.
  const secretFields = {
    qwen: { apiKey: elements.qwenApiKey },
    volcengine: {
      apiKey: elements.volcengineApiKey,
      appId: elements.volcengineAppId,
      appKey: elements.volcengineAppKey,
      accessKey: elements.volcengineAccessKey,
    },
  };
  const secrets = PROVIDERS.flatMap((provider) => Object.values(secretFields[provider]));
  // What each config field showed after its last `fill`. `holdEdits` compares against it, and a
  // field that was never filled cannot count as edited.
  const filled = new Map<Field, string>();

  return {
    controls: [...secrets, ...PROVIDERS.flatMap((provider) => Object.values(configFields[provider]))],
    fill(provider: ProviderId, config: object): void {
      for (const [key, field] of Object.entries(configFields[provider])) {
        setValue(field, textOf(Reflect.get(config, key)));
        // Read back from the control instead of taken from the config: a select without a matching
        // option shows an empty value, which would otherwise look like an edit.
        filled.set(field, field.value);
      }
    },
    /** Keys without an input, such as the confirmed flags, stay as in `base`, and so does the order of the keys. */
    read: <Config extends Partial<ProviderConfig>>(provider: ProviderId, base: Config): Config => ({
      ...base,
      ...Object.fromEntries(typedValues(configFields[provider])),
    }),
    // Inputs left empty are dropped, so the result names just the keys that were typed: with only
    // `appId` filled in, it is an object with `appId` alone, and with nothing typed it is empty.
    typedCredentials: (provider: ProviderId): Credentials =>
      Object.fromEntries(typedValues(secretFields[provider]).filter(([, value]) => value)),
    /** Whether a field, other than those of the keys, was changed since it was filled. */
    holdEdits: () => [...filled].some(([field, value]) => field.value.trim() !== value.trim()),
    // Spaces alone do not count as a typed key.
    holdSecrets: () => secrets.some((field) => field.value.trim()),
    // Leaves `filled` as it is, since secrets are not in it, so `holdEdits` gives the same answer
    // before and after.
    emptySecrets(): void {
      for (const field of secrets) setValue(field, '');
    },
  };
}
