// Which of the saved API connections a session will use, and whether the page believes the same.
import type { ConnectionMode, OutputMode } from '../../../shared/host/settings.ts';
import type {
  ApiConnection,
  EndpointPurpose,
  ProviderId,
  SavedConnections,
} from '../../../shared/providers/provider-types.ts';
import type { ProviderPort } from '../../ports.ts';
import type { ProviderReadiness } from './runtime-start-boundary.ts';
import type { StartRequest } from './start-request.ts';

/**
 * Looks up which saved connection is selected for translation or for speech, and turns that choice
 * into a readiness status or a frozen plan. Both results go through selectedConnection, so they
 * agree on what counts as selected. The plan is built only after the ids and providers named in
 * the request match those held by the main process; a mismatch throws.
 */
type PlannedConnection = Pick<ApiConnection, 'id' | 'provider'>;

export interface ApiRuntimePlan {
  readonly translation: PlannedConnection;
  /** Null unless a separate voice speaks. */
  readonly voice: PlannedConnection | null;
}

export function selectedConnection(saved: SavedConnections | null, purpose: EndpointPurpose) {
  // The result is undefined both when nothing is saved and when the resolved id is not in the
  // list, so callers must handle the two alike.
  const id = saved?.resolved[purpose === 'tts' ? 'voiceConnectionId' : 'translationConnectionId'];
  return saved?.connections.find((connection) => connection.id === id);
}

/** The status of the selected connection; without one, that of the provider's own settings and key. */
export async function selectedProviderStatus(
  providers: Pick<ProviderPort, 'savedConnections' | 'status' | 'connectionStatus'>,
  provider: ProviderId,
  purpose: EndpointPurpose = 'translation',
): Promise<ProviderReadiness> {
  const connection = selectedConnection(providers.savedConnections(), purpose);
  if (!connection) return providers.status(provider);
  if (connection.provider === provider) return providers.connectionStatus(connection.id);
  // A selected connection of another provider counts as not configured; falling back to the asked
  // provider's own key would check something the session will not use.
  return { configured: false, splitTtsConfigured: false, detail: '所选 API 连接与运行协议不一致' };
}

const planned = ({ id, provider }: ApiConnection): PlannedConnection => Object.freeze({ id, provider });

/** Null when the session uses no saved connection. */
export function validateSelectedApiRuntimePlan(
  request: StartRequest,
  outputMode: OutputMode,
  connectionMode: ConnectionMode,
  saved: SavedConnections | null,
): ApiRuntimePlan | null {
  // In these cases the connection ids in the request are not compared at all.
  if (connectionMode !== 'direct' || outputMode === 'original' || !saved?.connections.length) return null;
  const translation = selectedConnection(saved, 'translation');
  if (!translation) throw new Error('请先选择当前统一 API 连接');
  if (request.apiConnectionId !== translation.id || request.provider !== translation.provider)
    throw new Error('页面提交的翻译连接与主程序当前选择不一致，请重新打开设置后再试');

  const speaksItself = request.apiSource !== 'platform' && translation.provider === 'qwen';
  // Own-key qwen with voice output leaves this undefined even if a speech connection is selected,
  // while volcengine looks one up.
  const voice = outputMode === 'voice' && !speaksItself ? selectedConnection(saved, 'tts') : undefined;
  if (voice && (request.voiceApiConnectionId !== voice.id || request.voiceProvider !== voice.provider))
    throw new Error('页面提交的发声连接与主程序当前选择不一致，请重新打开设置后再试');
  return Object.freeze({ translation: planned(translation), voice: voice ? planned(voice) : null });
}
