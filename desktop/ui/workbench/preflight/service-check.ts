// Whether the chosen translation service can carry a session. Each check fails with the seller's text.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { HostedCatalog } from '../../../src/shared/membership/membership-platform-types.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';

export interface PlatformFacts {
  readonly catalog: Pick<HostedCatalog, 'available' | 'admission' | 'capabilities'> | null;
  /** Null when no route is chosen. With `providerVoice`, the translation model speaks itself. */
  readonly route: { readonly providerVoice: boolean } | null;
  /**
   * Must be 'provider-default' on a route whose model speaks itself; on other routes it names a
   * voice of the separate speech service.
   */
  readonly hostedVoice: string;
}

/**
 * Says only whether a key is stored, so these checks work without ever holding the key.
 */
interface KeyHolder {
  readonly credentialStatus: { readonly configured: boolean };
}

export interface OwnKeyFacts {
  readonly hasSavedConnections: boolean;
  readonly translation: KeyHolder | null;
  readonly voice: KeyHolder | null;
  /** The provider's own key, which counts only without saved connections. */
  readonly providerKeySaved: boolean;
}

const HOW_TO_SAVE_A_KEY = '请在设置中选中这条 API 连接，填写 API Key 并点击“保存连接和密钥”。';

/** Returns the effective settings of a platform session. */
export function checkPlatformService(saved: Settings, { catalog, route, hostedVoice }: PlatformFacts): Settings {
  // A null catalog gets the general text; only an admission of BUSY asks the seller to try again
  // later. The capabilities are read after this line because both catalog and route are then known
  // to exist.
  if (!catalog?.available || !route)
    throw new Error(
      catalog?.admission === 'BUSY' ? '访问繁忙，请稍后再试' : '平台接口尚未开通或没有可用报价；可在设置中选择自备 API',
    );
  const { translation, tts } = catalog.capabilities.qwen;
  const speaks = saved.outputMode === 'voice';
  // The speech service's language list counts only when that service speaks. A model with its own
  // voice is held to the translation languages alone.
  const voiceFits = route.providerVoice
    ? hostedVoice === 'provider-default'
    : hostedVoice !== '' && tts.target_languages.includes(saved.targetLanguage);
  // A translation list that is absent counts as no restriction, so every target language passes
  // here.
  const isTranslated = translation.target_languages?.includes(saved.targetLanguage) ?? true;
  // A voice that does not fit is no obstacle while the session produces no speech.
  if (!isTranslated || (speaks && !voiceFits)) throw new Error('该平台线路尚不支持当前语言或音色，请重新选择');
  // A copy that replaces the seller's own provider, routing and style for this session; the saved
  // settings stay as they were. Without speech the saved voice is kept.
  return {
    ...saved,
    provider: 'qwen',
    connectionMode: 'direct',
    proxyBaseUrl: '',
    presenterStyle: 'natural',
    customStyle: '',
    voice: speaks ? hostedVoice : saved.voice,
  };
}

/**
 * Throws the first problem that ownKeyProblem finds; an empty text from there means the keys will
 * do.
 */
export function checkOwnKeys(saved: Settings, facts: OwnKeyFacts): void {
  const problem = ownKeyProblem(saved, facts);
  if (problem) throw new Error(problem);
}

function ownKeyProblem({ connectionMode, proxyBaseUrl, provider, outputMode }: Settings, facts: OwnKeyFacts): string {
  const providerName = providerDisplayName(provider);
  // A proxy needs nothing but an address that is not blank. Returning here keeps the key checks
  // below from applying to it.
  if (connectionMode === 'proxy') return proxyBaseUrl.trim() ? '' : '请先填写当前中转接口地址';
  if (!facts.hasSavedConnections) return facts.providerKeySaved ? '' : `请先保存${providerName}当前接口凭证`;
  if (!facts.translation) return '请先选择当前统一 API 连接';
  if (!facts.translation.credentialStatus.configured)
    return `当前${providerName}翻译连接未保存密钥。${HOW_TO_SAVE_A_KEY}`;
  // With qwen the translation connection's key is enough for speech too. Another provider with
  // voice output needs a second key, and a missing voice connection counts as one without a key.
  const needsVoiceKey = outputMode === 'voice' && provider !== 'qwen';
  return needsVoiceKey && !facts.voice?.credentialStatus.configured
    ? `当前发声连接未保存密钥。${HOW_TO_SAVE_A_KEY}`
    : '';
}
