// The five things that the home screen checks before a start.
import { isPhysicalMicrophoneLabel } from '../../account/devices/device-choice.ts';
import type { StartObstacle } from '../../account/membership/membership-view.ts';
import type { ShellCheck } from './shell-snapshot.ts';

export const SERVICE_NOT_SAVED = '服务设置尚未保存，请重新选择翻译服务。';
const SERVER_UNREACHABLE = '连接暂时不可用，请重新检测';

export interface CheckFacts {
  readonly microphoneCount: number;
  /** The system's default has the empty id. */
  readonly microphone: { readonly id: string; readonly label: string };
  readonly microphoneHeard: boolean;
  readonly routeConfirmed: boolean;
  readonly outputIsVirtual: boolean;
  readonly overlayVisible: boolean;
  readonly accountObstacle: StartObstacle | null;
  readonly serviceUnsaved: boolean;
  /** The seller's own key is missing. */
  readonly keyMissing: boolean;
  readonly serverUnreachable: boolean;
}

type Verdict = Pick<ShellCheck, 'detail' | 'status' | 'blocking' | 'remedy'>;

const ready = (detail: string): Verdict => ({ detail, status: 'ready', blocking: false });
const blocked = (detail: string, remedy?: ShellCheck['remedy']): Verdict => ({
  detail,
  status: 'attention',
  blocking: true,
  ...(remedy && { remedy }),
});

function microphoneVerdict({ microphoneCount, microphone: { id, label }, microphoneHeard }: CheckFacts): Verdict {
  if (microphoneCount === 0 || !id || !isPhysicalMicrophoneLabel(label)) return blocked('请选择实体麦克风并重新检测');
  return microphoneHeard ? ready(label) : { detail: `${label}，请说句话确认音量条`, status: 'pending', blocking: true };
}

/** Never blocks: only the seller can tell what the streaming software hears. */
function audioVerdict({ routeConfirmed, outputIsVirtual }: CheckFacts): Verdict {
  if (routeConfirmed) return ready('已确认直播软件收到译音');
  const detail = outputIsVirtual ? '按两步说明接入声音' : '本机播放：直播软件采集汀帆的声音后，观众才听得到';
  return { detail, status: 'attention', blocking: false };
}

function accountVerdict({ accountObstacle, serverUnreachable }: CheckFacts): Verdict {
  if (!accountObstacle) return ready('账号可用');
  // Without the service nothing is known of the account, and a seller who signed out could not sign in again.
  if (serverUnreachable) return blocked(SERVER_UNREACHABLE, 'recheck');
  return blocked(accountObstacle.text, accountObstacle.remedy);
}

function networkVerdict({ serviceUnsaved, serverUnreachable, keyMissing }: CheckFacts): Verdict {
  if (serviceUnsaved) return blocked(SERVICE_NOT_SAVED, 'service');
  if (serverUnreachable) return blocked(SERVER_UNREACHABLE, 'recheck');
  // A start may be tried, because it knows better: it reads the keys anew.
  if (keyMissing) return { ...blocked('翻译服务尚未设置，请检查服务设置。', 'service'), blocking: false };
  return { detail: '开始时检查连接', status: 'pending', blocking: false };
}

export function describeChecks(facts: CheckFacts): ShellCheck[] {
  const overlay = facts.overlayVisible ? ready('已打开') : blocked('字幕窗已关闭');
  return [
    { id: 'microphone', label: '麦克风', ...microphoneVerdict(facts) },
    { id: 'audio', label: '直播软件', ...audioVerdict(facts) },
    { id: 'overlay', label: '字幕窗', ...overlay },
    { id: 'account', label: '账号', ...accountVerdict(facts) },
    { id: 'network', label: '服务连接', ...networkVerdict(facts) },
  ];
}
