// Why the window's own check, a device or the disk stopped a start or a save. The original may quote a path or a library.
import { DISK_FULL } from '../../src/shared/host/storage-messages.ts';
import { SESSION_REFUSALS } from './session-refusals.ts';

/** Each with the text that is shown in its place, and that names the way out. */
export const LOCAL_FAILURE_RULES: readonly (readonly [pattern: RegExp, text: string])[] = [
  [DISK_FULL, '磁盘空间不足，这次操作没有完成。请清理磁盘后重试。'],
  [
    // Read, not written: an export, also one that is imported again, is written beside itself, as ".tmp".
    /\b(?:EACCES|EPERM|EBUSY|ENOENT)\b.*, (?:open|stat) '.*(?:\.(?:csv|xlsx?|docx?|pdf|png|jpe?g)|[\\/]汀帆[^\\/]*\.json)'/i,
    '文件打不开：它可能正被其他程序打开，或者已被移走。请关闭那个程序，再重新选择文件。',
  ],
  [
    // Only what the seller exports is a text or a list, or has such a name.
    /\b(?:EACCES|EPERM|EROFS|EBUSY|ENOENT)\b.*[\\/](?:汀帆[^\\/]*\.|[^\\/]*\.(?:txt|csv)\b)[^\\/]*'/,
    '文件没有保存：它可能正被其他程序打开，或者所选位置不能写入。请关闭那个程序，或换个文件名或位置再导出。',
  ],
  [
    // A new file that is said to be missing could not be created: so it looks when ransomware protection refuses a write.
    /\b(?:EACCES|EPERM|EROFS|EBUSY)\b|\bENOENT\b.*\.tmp'|readonly database/,
    '本机文件无法写入，这次操作没有完成。请检查安全软件是否拦截，或重启电脑后重试。',
  ],
  [/^没有找到可用麦克风|^Requested device not found/, SESSION_REFUSALS.microphoneMissing],
  [/^Permission (?:denied|dismissed)/, '没有使用麦克风的权限。请在系统的隐私设置里允许使用麦克风，再试一次。'],
  [
    /^(?:Could not start audio source|Device in use)/,
    '麦克风无法打开，可能被其他程序占用。请关闭那个程序或重新插好麦克风后重试。',
  ],
  [
    /^请先保存.{2}当前接口凭证|^请先填写当前中转接口地址/,
    '自备接口还没有填好。请在“设置”里改用平台服务，或联系客服填写密钥。',
  ],
  [/需要填写业务空间 ID/, '自备接口还没有填写“业务空间 ID”。请在“设置”里改用平台服务，或联系客服填写。'],
  [
    /^已选择的直播混音输出设备当前不可用|^直播混音必须明确选择|^所选设备不是可识别的虚拟音频输出/,
    '没找到直播混音要用的虚拟声卡。请检查虚拟声卡，或重新选择译音输出。',
  ],
  [/^该平台线路尚不支持当前语言或音色/, '当前翻译服务不支持所选语言或声音，请重新选择翻译方向和声音。'],
  [/^开场语音提示未播完|^开场提示确认未完成/, '开场语音提示没有播完，翻译没有开始。请检查网络和译音输出后重试。'],
  [
    /^会员服务不可用，|请在会员页续费或联系服务人员恢复。$/,
    '账号当前不能开始翻译。请在“我的”查看账号状态，或联系客服。',
  ],
];
