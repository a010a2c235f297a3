// Refusals of the terms, the settings, the keys and the chat that a retry cannot mend, so the generic text would mislead.
import type { ProviderId } from '../../src/shared/providers/provider-types.ts';

const CHAT_NOT_READY = '公屏暂不可用，语音同传不受影响。请在公屏设置里点“开播前检查公屏”查看原因。';
const CHAT_CHECK_FAILED = '公屏检查未通过，原因见“连接公屏”里的检查结果。';
const TERMS_FULL = '专用词数量已达上限，请先删除不再使用的。';
const CANDIDATES_FULL = '待确认的专用词已达上限，请先处理已有的。';
const KEY_MISSING = '还没有保存这个接口的密钥。请填写密钥，再测试一次。';
const KEY_WITHOUT_VOICE = '密钥被译音服务拒绝。请到豆包语音控制台的“开通管理”，为密钥所属的项目开通语音合成。';
const KEY_SPENT =
  '接口欠费、额度用完、没有实名认证，或用得太频繁。请充值或完成认证，千问还要在控制台关掉“免费额度用完即停”；都没问题时，请过几分钟再测试。';
const TEST_REFUSED =
  '翻译服务没有接受这次测试。请核对密钥，千问还有“业务空间 ID”，并到服务商的网站看看是否欠费或未开通；都没问题时，请过几分钟再测试。';
const SERVICE_NOT_REACHED = '连不上翻译服务。请检查网络、VPN 和电脑时间，再测试一次。';
const NOT_A_TERM_BACKUP = '这不是汀帆同传导出的专用词备份，请重新选择文件。';
const NOT_A_RULE_PACKAGE = '这不是市场规则包。“导出规则”得到的文件不能再导入，请选择原来的规则包。';

/** No setting is saved and no sale starts until the chat is agreed to or switched off. */
export const CHAT_NOT_AGREED = '公屏尚未获得单独同意。不用公屏翻译时，请在“设置”的“公屏翻译”里把它关掉。';

/** The host has one word for all these mistakes. On a small laptop, a fourth line would cover the start button. */
export const KEY_REFUSED: Readonly<Record<ProviderId, string>> = {
  qwen: '密钥被拒绝。请到阿里云百炼的“业务空间管理”核对“业务空间 ID”和模型权限，或新建北京地域的密钥，马上复制。千问AI平台和 sk-sp- 开头的不能用。',
  volcengine:
    '密钥被翻译服务拒绝。请到豆包语音的控制台重新复制（火山方舟的不能用），并在“开通管理”为它所属的项目开通同声传译和语音合成。',
};

export const WRONG_WORKSPACE_ID =
  '“业务空间 ID”填得不对。它以 llm- 或 ws- 开头，不是密钥，也不是一串数字。请到阿里云百炼的“业务空间管理”里复制。';

export const WORKSPACE_ID_MISSING =
  '还没有填写“业务空间 ID”。它以 llm- 或 ws- 开头，请到阿里云百炼的“业务空间管理”里复制。千问AI平台的密钥没有它，不能用，请到阿里云百炼另建一个。';

export const CONNECTION_WITHOUT_KEY = '“翻译服务”里新填的接口还没有密钥。请在那里填好密钥再保存，或点“取消”放弃修改。';

export const CONNECTION_NOT_SAVED = '服务信息尚未保存，请先保存或取消修改。';

/** Shown as they are written. */
export const WORKBENCH_REFUSALS = [
  '首次配置或更换服务区域时，请重新填写独立文本 API Key',
  '文本接口检查未通过或已取消，请检查区域、模型权限、余额和独立密钥；同传设置未变',
  '请先填写本机操作人编号和姓名；这些信息只用于本机角色判断与审计留痕。',
  '操作人编号只允许字母、数字、点、下划线和短横线，至少 2 个字符。',
  CHAT_NOT_READY,
  CHAT_CHECK_FAILED,
  TERMS_FULL,
  CANDIDATES_FULL,
  KEY_MISSING,
  ...Object.values(KEY_REFUSED),
  KEY_WITHOUT_VOICE,
  KEY_SPENT,
  TEST_REFUSED,
  SERVICE_NOT_REACHED,
  NOT_A_TERM_BACKUP,
  NOT_A_RULE_PACKAGE,
  '中文原词不能为空',
  '固定译法不能为空',
  '同一范围已经有相同原词，请直接修改已有记忆',
  '请填写 API 连接名称',
  'API 连接名称不能重复',
  '充值网址必须使用 HTTPS，且不能包含账号、密码、查询参数或片段',
  '没有可恢复的上一版',
  '历史版本与当前同范围词条冲突，无法直接恢复',
  '导入文件超过 2 MB，已拒绝读取',
  '当前接口有未保存的修改，请先保存接口，或取消设置后重新进入。',
  CHAT_NOT_AGREED,
  WRONG_WORKSPACE_ID,
  WORKSPACE_ID_MISSING,
  CONNECTION_WITHOUT_KEY,
  CONNECTION_NOT_SAVED,
  '已取消保存：自定义接口尚未授权',
  '该固定答案与当前弹幕类别不一致，已拒绝带入，避免答非所问。',
];

/** The chat's checks, whose causes are sentences of our own. One with any other sign falls under the rules below. */
export const CHAT_VERDICT =
  /^(?:会员、本机设备与语音配置已检查；)?公屏(?:未就绪|检查未通过)：[\p{Script=Han}\w ，。；：、“”]{1,200}$/u;

/** A backup of the terms that meets others of this computer. The names are the seller's own words, in any letters. */
export const TAKEN_TERMS = /^同一范围已经有相同原词，请直接修改已有记忆：“.+。$/su;

/** Refusals that quote a figure or use technical words, and the listed text that is shown in their place. */
export const WORKBENCH_REFUSAL_RULES = [
  [/公屏未就绪：/, CHAT_NOT_READY],
  [/^公屏检查未通过：/, CHAT_CHECK_FAILED],
  [/^记忆库已达到 \d+ 条上限/, TERMS_FULL],
  [/^待确认记忆已达到 \d+ 条上限/, CANDIDATES_FULL],
  [/^等待加密保存接口密钥/, KEY_MISSING],
  [/^火山发声接口拒绝访问/, KEY_WITHOUT_VOICE],
  [/^配额或限流失败/, KEY_SPENT],
  [/^(?:千问接口返回厂商错误|(?:千问)?接口协议响应异常|接口检查失败)/, TEST_REFUSED],
  [/^网络连接失败/, SERVICE_NOT_REACHED],
  [/^导入文件(?:不是有效 JSON|格式不正确|包含密钥字段|不是受支持的汀帆同传记忆库格式)/, NOT_A_TERM_BACKUP],
  [/^规则包包含不允许的字段/, NOT_A_RULE_PACKAGE],
] as const;
