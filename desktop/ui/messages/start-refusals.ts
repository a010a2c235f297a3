// What the seller reads when the host refuses a start in technical words. Most of these fail again on a retry, so the generic text
// would mislead.

const SUBTITLES_ONLY = '该目标语言只支持真实字幕输出，不能启动译音';
const SERVICE_CHANGED = '服务来源已变化，请重新开始';

/** Refusals in technical words, and the text that is shown in their place. */
export const START_REFUSAL_RULES = [
  [/^千问备用当前没有该目标语言的独立同句发声链路/, SUBTITLES_ONLY],
  [
    /^(?:所选 API 连接与运行协议不一致|请先选择当前统一 API 连接|页面提交的(?:翻译|发声)连接与主程序|当前发声接口配置不完整|当前版本尚未为企业代理实现)/,
    '所选服务尚未配置或已不可用，请先检查服务设置。',
  ],
  [/^(?:直连启动缺少有效确认|直连服务配置已变化)/, SERVICE_CHANGED],
] as const;
