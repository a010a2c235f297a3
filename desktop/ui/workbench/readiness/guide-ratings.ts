// How the setup guide rates its five required steps and the optional probe.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { membershipStatusLabel } from '../../account/membership/membership-rules.ts';

/**
 * Everything the rating needs is handed in as plain values, so guideRatings reads no page or state
 * and equal facts give equal ratings.
 */
export interface GuideFacts {
  /** As the form holds them. */
  readonly settings: Pick<
    Settings,
    'apiSource' | 'connectionMode' | 'proxyBaseUrl' | 'outputMode' | 'targetLanguage' | 'voice'
  >;
  readonly membership: MembershipSnapshot | null;
  readonly membershipAllowsStart: boolean;
  readonly catalogAvailable: boolean;
  readonly serviceReady: boolean;
  readonly microphoneCount: number;
  /** For exactly these settings, however long ago. */
  readonly probePassed: boolean;
}

/**
 * The flag decides whether a step counts as done; the text is shown beside it in both cases.
 */
type Rating = readonly [passed: boolean, text: string];

const either = (passed: boolean, passedText: string, failedText: string): Rating => [
  passed,
  passed ? passedText : failedText,
];

/**
 * An address of blanks counts as none. Proxy mode with "  " therefore fails the connection step,
 * and the credential step falls back to the saved credentials.
 */
const usesProxy = ({ connectionMode, proxyBaseUrl }: GuideFacts['settings']) =>
  connectionMode === 'proxy' && proxyBaseUrl.trim() !== '';

/**
 * Only membershipAllowsStart decides the pass; the snapshot merely words the failure. A null or
 * signed-out snapshot asks for the login, a signed-in one names its status.
 */
function rateMembership({ membership, membershipAllowsStart }: GuideFacts): Rating {
  const lacking = membership?.authenticated ? membershipStatusLabel(membership.membership?.status) : '请先登录';
  return either(membershipAllowsStart, '会员有效', lacking);
}

/**
 * The platform is tested first, so a connection mode left in the form has no influence while the
 * platform is chosen.
 */
function rateConnection({ settings, catalogAvailable }: GuideFacts): Rating {
  if (settings.apiSource === 'platform') return either(catalogAvailable, '平台服务可用', '登录后读取平台服务');
  if (settings.connectionMode === 'direct') return [true, '已选择本机直连'];
  return either(usesProxy(settings), '代理地址已填写', '请选择连接方式');
}

/**
 * The order matters: original sound needs no credential whatever the source, and the platform is
 * judged before the proxy, so a leftover proxy address cannot pass it.
 */
function rateCredential({ settings, serviceReady }: GuideFacts): Rating {
  if (settings.outputMode === 'original') return [true, '仅原声无需凭证'];
  if (settings.apiSource === 'platform') return either(serviceReady, '平台服务无需自己的密钥', '登录后选择线路即可');
  if (usesProxy(settings)) return [true, '由企业代理托管'];
  return either(serviceReady, '所选翻译与发声连接凭证已保存', '所选 API 连接凭证尚未保存完整');
}

export function guideRatings(facts: GuideFacts) {
  const { settings, microphoneCount } = facts;
  // A voice is required only when the output mode is 'voice'; the target language is required in
  // each mode, even for original sound.
  const languageChosen = settings.targetLanguage !== '' && (settings.outputMode !== 'voice' || settings.voice !== '');
  // The keys are the step names that the setup guide matches against data-guide-step. The 5 in the
  // progress text is fixed, so a step added here needs that number changed too.
  const required = {
    membership: rateMembership(facts),
    connection: rateConnection(facts),
    credential: rateCredential(facts),
    device: either(microphoneCount > 0, `已发现 ${microphoneCount} 个可用麦克风`, '尚未取得麦克风权限或未发现设备'),
    language: either(languageChosen, '语言与声音已选择', '语言或声音配置不完整'),
  };
  // The probe stays outside the required steps: when it alone fails, the progress still reads 5/5.
  const probe: Rating =
    settings.outputMode === 'original'
      ? [true, '仅原声无需测试']
      : either(facts.probePassed, '当前接口测试已通过', '可跳过，不影响开始');
  const passedCount = Object.values(required).filter(([passed]) => passed).length;
  return { steps: { ...required, probe }, progress: `${passedCount}/5 必需` };
}
