// What happened to this computer or its files. The shell shows each until the seller has confirmed it.
import { DAMAGE_MESSAGES } from '../../src/shared/host/storage-messages.ts';

/** The host refuses a voice until the seller has confirmed one of these. */
export const MEMORY_ALERTS: readonly string[] = ['memory-rebuilt', 'memory-unavailable'];

/** The most urgent first. */
export const ALERT_MESSAGES = {
  'memory-rebuilt':
    '专用词库损坏，已重建，原文件已另存保留；原有专用词可能缺失。请核对商品名、价格和承诺话术，确认后才能播放译音。',
  'memory-unavailable':
    '专用词库暂时打不开，文件保持原样；专用词可能缺失，本次新加的词不会保存。请清理磁盘、关闭占用它的程序或更新软件，再重新打开。',
  'disk-full': '磁盘快满或无法写入，翻译记录和设置可能保存不了；正在进行的翻译不会中断。请尽快清理磁盘。',
  'settings-restored': '设置文件损坏，已从上一版备份恢复。请在开播前核对翻译服务、麦克风和译音输出。',
  'settings-reset': '设置文件和备份都已损坏，已恢复默认设置。请在开播前重新选择翻译服务、麦克风和译音输出。',
  ...DAMAGE_MESSAGES,
  'market-rules-damaged': '本机的市场规则文件损坏，这些规则现在不生效；翻译可照常使用。请联系客服恢复。',
  'profile-lost': '部分数据损坏，已重置：常见问答、外观和开播准备要重新设置。账号、专用词和翻译记录不受影响。',
  'faq-damaged': '常见问答的本机记录损坏，有问答已经丢失。请在“设置”的“常见问答”里核对并补上。',
  'unclean-run': '上一次程序没有正常结束，同传不会自动恢复。已保存的内容在“翻译记录”里；请检查设备后重新开始。',
} as const;

export type AlertId = keyof typeof ALERT_MESSAGES;
