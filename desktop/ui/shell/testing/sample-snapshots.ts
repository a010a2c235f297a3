// Snapshots of a seller on an ordinary day, and a short way to say what differs from them.
import type { UpdateStatus } from '../../../src/shared/host/updates.ts';
import { isPlainRecord } from '../../../src/shared/values.ts';
import type { ShellCheck, ShellComment, ShellSnapshot } from '../snapshot/shell-snapshot.ts';

/** A record is merged one level deep. `checks` holds the differences of each check, by its id. */
export type SnapshotChange = {
  /**
   * Lists must be given whole, because a partial list would have no clear meaning; `Partial`
   * leaves plain strings, numbers and booleans as they are. `checks` is left out here since it is
   * a list that changes by id.
   */
  readonly [Field in Exclude<keyof ShellSnapshot, 'checks'>]?: ShellSnapshot[Field] extends readonly unknown[]
    ? ShellSnapshot[Field]
    : Partial<ShellSnapshot[Field]>;
} & { readonly checks?: Partial<Record<ShellCheck['id'], Partial<ShellCheck>>> };

export function changed(base: ShellSnapshot, { checks = {}, ...change }: SnapshotChange): ShellSnapshot {
  const fields = Object.entries(change).map(([field, value]) => {
    const before = base[field as keyof ShellSnapshot];
    // Merging needs a record on both sides. A field that is null in the base, such as `liveWallet`
    // in IDLE, has nothing to merge with, so the change has to supply it complete. A record inside
    // a record, such as `session.recap`, is replaced as a whole.
    return [field, isPlainRecord(before) && isPlainRecord(value) ? { ...before, ...value } : value];
  });
  // Checks keep the order of the base. One without an entry in the change is copied as it is,
  // since spreading undefined adds nothing, and an entry whose id the base lacks has no effect: a
  // change can't add a check.
  return {
    ...base,
    ...Object.fromEntries(fields),
    checks: base.checks.map((check) => ({ ...check, ...checks[check.id] })),
  };
}

/**
 * Turns an id-to-label record into options that can all be chosen: `{ en: '英语' }` gives one option
 * with id 'en' and label '英语'. The options follow the order of the keys as written, except that
 * keys looking like whole numbers would move to the front.
 */
const choices = (labels: Record<string, string>) =>
  Object.entries(labels).map(([id, label]) => ({ id, label, disabled: false }));
/**
 * The keys become option ids, so IDLE's `language` has to be one of them. IDLE puts the source
 * language before each label: 'en' is shown as '中文 → 英语'.
 */
const directions = {
  en: '英语',
  ja: '日语',
  ko: '韩语',
  es: '西班牙语',
  fr: '法语',
  de: '德语',
  ru: '俄语',
  th: '泰语',
  ar: '阿拉伯语',
};
/**
 * IDLE joins id and label, so the first entry reads 'Tina · 温暖甜美（默认）', the same form that
 * `describeVoices` gives to native voices. IDLE's `voice` has to be one of these keys.
 */
const voices = {
  Tina: '温暖甜美（默认）',
  Cindy: '女声 · 甜美',
  'Liora Mira': '温柔',
  Sunnybobi: '爽朗',
  Raymond: '清亮',
  Ethan: '男声 · 阳光',
  'Theo Calm': '沉静',
  Serena: '女声 · 温柔',
  Harvey: '低沉温和',
  Maia: '女声 · 知性',
  Evan: '男声 · 青春',
};

/** Signed in, prepared, and ready to start. */
export const IDLE: ShellSnapshot = {
  phase: 'idle',
  publicBetaEnabled: true,
  paidPolicy: false,
  authenticated: true,
  locked: false,
  version: '0.1.0',
  update: null,
  supportAllowed: false,
  supportActive: false,
  account: {
    id: 'seller-1',
    label: '138****0001',
    status: 'ACTIVE',
    membershipEndsAt: null,
    membershipPermanent: true,
  },
  checks: [
    { id: 'microphone', label: '麦克风', detail: '麦克风 (USB Audio Device)', status: 'ready', blocking: false },
    { id: 'audio', label: '直播软件', detail: '已确认直播软件收到译音', status: 'ready', blocking: false },
    { id: 'overlay', label: '字幕窗', detail: '已打开', status: 'ready', blocking: false },
    { id: 'account', label: '账号', detail: '账号可用', status: 'ready', blocking: false },
    { id: 'network', label: '服务连接', detail: '开始时检查连接', status: 'pending', blocking: false },
  ],
  balance: {
    micro: null,
    pricingItems: null,
    perMinuteBeans: null,
    yuan: null,
    estimatedMinutes: null,
    hourlyLow: null,
    hourlyHigh: null,
  },
  liveWallet: null,
  walletReminder: null,
  session: {
    id: '',
    draining: false,
    cancelling: false,
    elapsedSeconds: 0,
    costYuan: null,
    settlement: null,
    reason: '',
    recap: null,
  },
  captions: [],
  comments: [],
  service: {
    id: 'platform',
    label: '平台翻译服务',
    source: 'platform',
    choices: choices({ platform: '平台翻译服务' }),
    hint: '',
  },
  language: 'en',
  languages: choices(directions).map((choice) => ({ ...choice, label: `中文 → ${choice.label}` })),
  outputMode: 'voice',
  voiceMuted: false,
  ownVoiceMixed: false,
  microphoneLeftOpen: false,
  output: {
    id: 'headphones',
    label: '耳机 (Realtek Audio)',
    isVirtual: false,
    systemDefaultVirtual: false,
    playsOnSystemDefault: false,
    choices: choices({
      default: '跟随系统（扬声器 (Realtek Audio)） · 本机播放',
      headphones: '耳机 (Realtek Audio) · 本机播放',
      cable: 'CABLE Input (VB-Audio Virtual Cable) · 直播软件',
    }),
  },
  connection: { reconnecting: false, attempt: 0, unsentMs: 0, heardLateMs: 0, soundDelayMs: 0 },
  inputHeld: false,
  audienceQueuedMs: null,
  voice: 'Tina',
  voices: choices(voices).map((choice) => ({ ...choice, label: `${choice.id} · ${choice.label}` })),
  voicePreviewAllowed: true,
  correctionAllowed: false,
  correctionHint: '本场请先停止，再添加专用词；下一场生效。',
  devicesRead: true,
  microphone: 'usb',
  missingMicrophone: null,
  microphones: choices({ usb: '麦克风 (USB Audio Device)', array: '麦克风阵列 (Realtek Audio)' }),
  microphoneLevel: 0.6,
  microphoneListening: true,
  subtitle: { visible: true, fontSize: 34, position: 'bottom', displayMode: 'target-only', clickThrough: true },
  liveCommercePhrases: true,
  publicChat: { available: true, enabled: true, handle: '@greenpine', connected: false, problem: '', notice: null },
  onboarding: { step: 3, completed: true },
  virtualAudio: { installed: true },
  standingWarning: '',
  notice: '',
  success: '',
  alert: null,
  fault: null,
};

/**
 * Only the account check turns blocking; the other four stay as in IDLE, as do the phase and the
 * devices.
 */
export const SIGNED_OUT_SHELL = changed(IDLE, {
  authenticated: false,
  publicBetaEnabled: false,
  account: { id: null, label: '未登录', status: '', membershipPermanent: false },
  checks: { account: { detail: '请登录或查看账号状态', status: 'attention', blocking: true } },
  publicChat: { available: false, enabled: false, handle: '' },
  onboarding: { step: 0, completed: false },
});

/**
 * LIVE is built on this, so a change here shows up there too.
 */
export const STARTING = changed(IDLE, { phase: 'starting', locked: true });

/**
 * Oldest to newest is not marked in the data; the ids only have to differ from each other.
 */
const comments: ShellComment[] = [
  { id: '1', author: 'mia_outdoors', source: 'Is it dishwasher safe?', translation: '这个杯子能放进洗碗机吗？' },
  { id: '2', author: 'jordan.k', source: 'Love the green one', translation: '绿色的真好看' },
  { id: '3', author: 'sam_travels', source: 'Do you ship to Canada?', translation: '可以寄到加拿大吗？' },
  { id: '4', author: 'lucy.home', source: 'Just ordered two!', translation: '刚买了两个！' },
  { id: '5', author: 'noah_r', source: 'Can you show the lid again?', translation: '能再看一下杯盖吗？' },
];

/**
 * Stays locked because STARTING is. The session merges into IDLE's, so `draining` and `cancelling`
 * remain false, and 2538 seconds stand for 42 minutes 18 seconds.
 */
export const LIVE = changed(STARTING, {
  phase: 'live',
  session: { id: 'session-1', elapsedSeconds: 2538, recap: { sentences: 862, recoveries: 1, reminders: 2 } },
  audienceQueuedMs: 800,
  correctionAllowed: true,
  publicChat: { connected: true },
  captions: [
    { id: 'a', source: '倒过来也不会漏水。', translation: 'It does not leak, even upside down.' },
    {
      id: 'b',
      source: '一共有三种颜色：白色、绿色和粉色。',
      translation: 'It comes in three colors: white, green and pink.',
    },
    {
      id: 'current',
      source: '原价129元，今天只要79元。',
      translation: 'The regular price is 129 yuan, but today it is only 79 yuan.',
    },
  ],
  comments,
});

/**
 * Starts from IDLE, so it is unlocked again and has no captions or comments. The session of LIVE
 * is spread in because merging with IDLE alone would leave an empty id and no recap. 6500 seconds
 * are 1 hour 48 minutes 20 seconds.
 */
export const SUMMARY = changed(IDLE, {
  phase: 'summary',
  session: { ...LIVE.session, elapsedSeconds: 6500, settlement: 'CLOSED' },
});

/**
 * `currentVersion` repeats the version in IDLE; change both together, or a snapshot that combines
 * them contradicts itself.
 */
export const NEW_VERSION: UpdateStatus = {
  status: 'available',
  currentVersion: '0.1.0',
  latestVersion: '0.2.0',
  checkedAt: 0,
  releaseNotes: ['断线后恢复得更快。', '字幕窗可以拖到第二块屏幕。'],
};

/** Checks that are not ready, as the snapshot words them. */
export const UNREADY = {
  noMicrophone: { microphone: { detail: '请选择实体麦克风并重新检测', status: 'attention', blocking: true } },
  unheard: {
    microphone: { detail: '麦克风 (USB Audio Device)，请说句话确认音量条', status: 'pending', blocking: true },
  },
  unrouted: { audio: { detail: '本机播放：直播软件采集汀帆的声音后，观众才听得到', status: 'attention' } },
  overlayClosed: { overlay: { detail: '字幕窗已关闭', status: 'attention', blocking: true } },
  offline: {
    network: { detail: '连接暂时不可用，请重新检测', status: 'attention', blocking: true, remedy: 'recheck' },
  },
} as const satisfies Record<string, SnapshotChange['checks']>;
