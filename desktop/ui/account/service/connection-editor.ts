// The editor of an API connection. Its provider inputs exist once: while it is not in use, they belong to the settings.
import { DEFAULT_PROVIDER_CONFIGS, workspaceIdOf } from '../../../src/shared/providers/provider-configs.ts';
import {
  PROVIDERS,
  type ApiConnection,
  type ApiConnectionRequest,
  type ProviderConfig,
  type ProviderConfigs,
  type ProviderId,
} from '../../../src/shared/providers/provider-types.ts';
import { plainIdentifier } from '../../../src/shared/text.ts';
import { setOptions, setValue } from '../../dom/update.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import { CONNECTION_WITHOUT_KEY, WRONG_WORKSPACE_ID } from '../../messages/workbench-refusals.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import { createProviderInputs } from './provider-inputs.ts';
import type { ChosenService } from './service-readers.ts';

export type ConnectionEditor = ReturnType<typeof createConnectionEditor>;

/** What the inputs were filled from. */
type Subject =
  | { readonly kind: 'settings' }
  | { readonly kind: 'new'; readonly config: Partial<ProviderConfig> }
  | { readonly kind: 'saved'; readonly id: string };

/**
 * Keeps track of what the shared inputs currently show and turns them into either a connection
 * draft or provider settings. `subject` decides which: every fill sets it together with the
 * inputs, and the readers below rely on the two matching.
 */
export function createConnectionEditor(
  { elements, state }: Pick<SettingsPanelPorts, 'elements' | 'state'>,
  readers: Pick<ChosenService, 'findApiConnection' | 'ownKeyProvider'>,
) {
  const inputs = createProviderInputs(elements);
  let subject: Subject = { kind: 'settings' };

  const protocols = () => state.service.apiConnectionState.protocolCatalog;
  const chosenProtocol = () =>
    protocols().find(({ protocolKind }) => protocolKind === elements.apiConnectionProtocol.value);
  // While the select matches no protocol of the catalog, for example before one has been loaded,
  // the provider of the seller's own key stands in.
  const editorProtocolProvider = () => chosenProtocol()?.provider ?? readers.ownKeyProvider();
  const editedConnection = () => (subject.kind === 'saved' ? readers.findApiConnection(subject.id) : null);
  const savedConfigs = () => state.settings.currentSettings?.providerConfigs ?? DEFAULT_PROVIDER_CONFIGS;
  /** A typed key begins a connection, because keys are only saved into connections. */
  const isInUse = () => subject.kind !== 'settings' || inputs.holdSecrets();
  /** Unlike an edit, an untouched new connection is nothing that could be lost. */
  const holdsTypedText = () => inputs.holdSecrets() || inputs.holdEdits();

  // Fills protocol, name and recharge address. Without a given name, the provider's display name
  // is proposed.
  function showHead(provider: ProviderId, name = providerDisplayName(provider), rechargeUrl = ''): void {
    setOptions(
      elements.apiConnectionProtocol,
      protocols().map(({ protocolKind, label }) => ({ id: protocolKind, label })),
      protocols().find((protocol) => protocol.provider === provider)?.protocolKind,
    );
    setValue(elements.apiConnectionName, name);
    setValue(elements.apiConnectionRecharge, rechargeUrl);
  }

  // Empties typed keys first, so a key never carries over to another subject. Each provider is
  // then filled from its defaults, overlaid with the given config; a provider missing from
  // `configs` shows plain defaults.
  function showConfigs(configs: { readonly [Provider in ProviderId]?: object }): void {
    inputs.emptySecrets();
    for (const provider of PROVIDERS)
      inputs.fill(provider, { ...DEFAULT_PROVIDER_CONFIGS[provider], ...configs[provider] });
  }

  // Null hands the inputs back to the settings. Either way, everything typed before is lost, so
  // callers ask for unsaved edits first where that matters.
  function fillConnectionEditor(connection: ApiConnection | null): void {
    subject = connection ? { kind: 'saved', id: connection.id } : { kind: 'settings' };
    showHead(connection?.provider ?? readers.ownKeyProvider(), connection?.name, connection?.rechargeUrl);
    showConfigs(connection ? { [connection.provider]: connection.config } : savedConfigs());
  }

  // Reads the inputs without changing them. Throws when the name is blank or no protocol is
  // chosen.
  function connectionDraftFromEditor(): ApiConnectionRequest & { readonly config: Partial<ProviderConfig> } {
    const name = elements.apiConnectionName.value.trim();
    const protocol = chosenProtocol();
    if (!name) throw new Error('请填写 API 连接名称');
    if (!protocol) throw new Error('请选择豆包或千问。');
    const saved = editedConnection();
    // The base for the fields follows the subject: a saved connection's own config, the template
    // of a new one, or the settings when a typed key has begun a connection there.
    const base = saved?.config ?? (subject.kind === 'new' ? subject.config : savedConfigs()[protocol.provider]);
    // The id is present only for a saved connection. Its absence is how the caller tells that the
    // host will create one.
    return {
      ...(saved && { id: saved.id }),
      name,
      protocolKind: protocol.protocolKind,
      rechargeUrl: elements.apiConnectionRecharge.value.trim(),
      config: inputs.read(protocol.provider, base),
    };
  }

  /** False when the editor shows no saved connection. */
  function differsFromSaved(): boolean {
    // A subject can be saved while the readers do not find its id; that counts as no difference.
    const saved = editedConnection();
    if (!saved) return false;
    const config = Object.entries(inputs.read(saved.provider, saved.config));
    // Name and recharge address are compared trimmed, as the draft would send them, so spaces
    // around them are no edit.
    return (
      elements.apiConnectionName.value.trim() !== saved.name ||
      elements.apiConnectionRecharge.value.trim() !== saved.rechargeUrl ||
      config.some(([key, value]) => value !== Reflect.get(saved.config, key))
    );
  }

  return {
    controls: inputs.controls,
    editorProtocolProvider,
    editedConnection,
    fillConnectionEditor,
    connectionDraftFromEditor,
    differsFromSaved,
    isInUse,
    typedCredentials: () => inputs.typedCredentials(editorProtocolProvider()),
    // Stricter than `holdsTypedText`: a new connection counts as unsaved even if untouched, which
    // keeps a host snapshot from replacing it in the editor.
    hasUnsavedConnectionEdits: () => inputs.holdSecrets() || subject.kind === 'new' || differsFromSaved(),
    holdsTypedText,

    /** Refuses what a save would drop without a word. */
    checkTypedText(): void {
      // An empty workspace passes; only a filled one that yields no workspace id is refused.
      const workspace = plainIdentifier(elements.qwenWorkspaceId.value);
      if (workspace && !workspaceIdOf(workspace)) throw new Error(WRONG_WORKSPACE_ID);
      // Typed fields of a new connection need a key with them. An untouched new connection passes.
      if (subject.kind === 'new' && inputs.holdEdits() && !inputs.holdSecrets())
        throw new Error(CONNECTION_WITHOUT_KEY);
    },
    beginNewConnection(provider: ProviderId, config: Partial<ProviderConfig> = {}): void {
      // Set before the inputs are filled, with the config kept as the base for the later draft.
      subject = { kind: 'new', config };
      showHead(provider);
      showConfigs({ [provider]: config });
    },
    /** The host has stored the draft. What was typed stays, so that a failed save of the key can be repeated. */
    noteDraftStored(id: string): void {
      // Only the subject changes. The next draft then carries this id and updates the stored
      // connection instead of adding a second one.
      subject = { kind: 'saved', id };
    },
    followSettings(configs: ProviderConfigs): void {
      // Settings that arrive while a connection is being edited must not overwrite its inputs.
      if (isInUse()) return;
      // The head is redrawn only for a change of provider, as it would otherwise reset the name
      // and recharge address.
      if (editorProtocolProvider() !== readers.ownKeyProvider()) showHead(readers.ownKeyProvider());
      showConfigs(configs);
    },
    followProviderSelect(): void {
      // What was typed for the other provider would be hidden, and then dropped by the save.
      if (subject.kind === 'settings' && !holdsTypedText()) showHead(readers.ownKeyProvider());
    },
    collectProviderConfigs(saved: ProviderConfigs): ProviderConfigs {
      // The inputs show a connection's values now, which must not leak into the settings. With
      // ws-settings saved and ws-typed in the editor, the result keeps ws-settings.
      if (isInUse()) return saved;
      return {
        ...saved,
        qwen: inputs.read('qwen', saved.qwen),
        volcengine: inputs.read('volcengine', saved.volcengine),
      };
    },
  };
}
