// The host's refusals when another program holds its files. The main window shows them unchanged.

export const DATA_FILE_LOCKED_MESSAGE = '本机数据文件暂时无法读写，可能正被其他程序占用；请稍后重试';
export const SETTINGS_RELOADED_MESSAGE = '设置文件此前被其他程序占用，现已重新载入；请核对后再保存';
