// What the host tells of files that are held by another program, or damaged. The main window shows it unchanged.

export const DATA_FILE_LOCKED_MESSAGE = '本机数据文件暂时无法读写，可能正被其他程序占用；请稍后重试';
export const DATA_FILE_NEWER_MESSAGE = '这份数据由更新版本的软件保存，当前版本不能修改；请先更新软件';
export const SETTINGS_RELOADED_MESSAGE = '设置文件此前被其他程序占用，现已重新载入；请核对后再保存';

const KEPT = '原文件已另存保留';

/** What a start found wrong, by the code of the operational warning. */
export const DAMAGE_MESSAGES = {
  'clock-wrong':
    '电脑的日期或时间可能不对，所以连不上服务。请在 Windows 设置的“日期和时间”里校准后重试；仍失败时请联系客服。',
  'connection-scanned':
    '杀毒软件或公司网络可能在检查加密连接，所以连不上服务。请在杀毒软件里信任本软件，公司网络请找网管；仍失败时请联系客服。',
  'api-connections-damaged':
    '本机保存的自备接口设置已损坏，且没有可用的备份。请在“设置”里改用平台服务，或联系客服重新添加。',
  'api-connections-restored': '自备接口设置曾损坏，已从上一版备份恢复。请在开播前核对“设置”里的翻译服务。',
  'keys-unreadable': '本机保存的接口密钥无法读取。请在“设置”里改用平台服务，或联系客服重新填写密钥。',
  'chat-login-unreadable':
    '本机保存的公屏登录凭证无法读取，公屏翻译暂不能使用，语音翻译不受影响。需要公屏时请联系客服重新填写。',
  'sign-in-unreadable': '本机保存的登录信息无法读取，请重新登录。',
  'profiles-damaged': `主播配置方案文件损坏，${KEPT}；当前设置不受影响。需要找回方案时请联系客服。`,
  'products-damaged': `商品资料库损坏，${KEPT}；能读取的商品仍在，翻译可照常使用。缺少的商品请联系客服找回或重新导入。`,
  'product-unreadable': '有商品资料无法读取，已跳过；文件仍保留在本机，其他商品不受影响。需要找回时请联系客服。',
  'settings-locked': '设置文件正被其他程序占用，现在用的是较早的设置，空出后会自动恢复。开播前请核对麦克风和译音输出。',
  'files-locked':
    '有本机数据文件暂时无法读取，可能正被其他程序占用；文件保持原样。请关闭正在扫描或备份的程序，再重新打开软件。',
  'files-newer': '有本机数据由更新版本的软件保存，当前版本无法读取；文件保持原样，更新软件后即可继续使用。',
  'files-missing':
    '有本机数据文件不见了或被清空，可能被杀毒或清理软件处理过。请从隔离区恢复后重新打开软件；无法恢复时请联系客服。',
  'history-damaged':
    '有翻译记录无法读取；文件仍保留在本机，其他记录不受影响。需要找回时请联系客服，不需要时可在“翻译记录”里删除。',
  'model-outdated':
    '千问翻译模型没能自动升级，自备接口仍用旧模型，可能无法翻译；设置保持原样。请改用平台服务，或联系客服处理。',
} as const;

export type DamageCode = keyof typeof DAMAGE_MESSAGES;

/** In the message of a failed write, as Node and SQLite word it. */
export const DISK_FULL = /\b(?:ENOSPC|EDQUOT)\b|database or disk is full/;
