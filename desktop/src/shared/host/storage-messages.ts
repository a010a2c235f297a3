// What the host tells of files that are held by another program, or damaged. The main window shows it unchanged.

export const DATA_FILE_LOCKED_MESSAGE = '本机数据文件暂时无法读写，可能正被其他程序占用；请稍后重试';
export const SETTINGS_RELOADED_MESSAGE = '设置文件此前被其他程序占用，现已重新载入；请核对后再保存';

const KEPT = '原文件已另存保留';

/** By the code of the operational warning. */
export const DAMAGE_MESSAGES = {
  'api-connections-damaged':
    '本机保存的自备接口设置已损坏，且没有可用的备份。请在“设置”里改用平台服务，或联系客服重新添加。',
  'api-connections-restored': '自备接口设置曾损坏，已从上一版备份恢复。请在开播前核对“设置”里的翻译服务。',
  'keys-unreadable': '本机保存的接口密钥无法读取。请在“设置”里改用平台服务，或联系客服重新填写密钥。',
  'sign-in-unreadable': '本机保存的登录信息无法读取，请重新登录。',
  'profiles-damaged': `主播配置方案文件损坏，${KEPT}；当前设置不受影响。需要找回方案时请联系客服。`,
  'products-damaged': `商品资料库损坏，${KEPT}；现在没有商品资料，翻译可照常使用。请联系客服找回或重新导入。`,
  'history-damaged': '有翻译记录无法读取；文件仍保留在本机，其他记录不受影响。需要找回时请联系客服。',
} as const;

export type DamageCode = keyof typeof DAMAGE_MESSAGES;

/** In the message of a failed write, as Node and SQLite word it. */
export const DISK_FULL = /\b(?:ENOSPC|EDQUOT)\b|database or disk is full/;
