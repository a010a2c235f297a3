// Further texts that were written for the seller, but that the lookup would not let pass by its other rules.
import { DOCUMENT_REFUSALS } from '../../src/shared/product-knowledge/document-refusals.ts';
import { PRODUCT_FILE_NOT_UTF8_MESSAGE } from '../../src/shared/product-knowledge/product-import.ts';
import { LOCAL_FAILURE_RULES } from './local-failures.ts';
import { WORKBENCH_REFUSALS } from './workbench-refusals.ts';

export const PASS_THROUGH_MESSAGES: ReadonlySet<string> = new Set([
  ...WORKBENCH_REFUSALS,
  ...Object.values(DOCUMENT_REFUSALS),
  PRODUCT_FILE_NOT_UTF8_MESSAGE,
  ...LOCAL_FAILURE_RULES.map(([, text]) => text),
  '暂时无法连接会员服务，账号密码尚未验证。请点击“登录”重试；仍失败时导出问题报告联系客服。',
  '暂时无法连接会员服务，已保留登录状态。请点击“重新连接”；仍失败时可在“我的会员”导出问题报告联系客服。',
  '暂时无法连接会员服务，账号密码尚未验证。请在登录页重试；仍失败时可导出问题报告联系客服。',
  '请分别阅读并勾选同意《用户协议》和《隐私政策》。',
  '密钥里混进了别的字，请只复制密钥本身',
  'Windows 账户加密暂不可用，程序拒绝以明文保存接口密钥',
  '请填写 VodIvezi API Key',
  '请填写一行有效的 TikTok 登录 Cookie',
  'TikTok 登录 Cookie 至少需要 sessionid 和 tt-target-idc',
]);
