// The check before a stream: configuration, the relay's plan and quota, and two real translations. It enters no room and posts nothing.
import { errorMessage } from '../../shared/errors.ts';
import type { PublicChatConfiguration } from '../../shared/public-chat/public-chat-settings.ts';
import type { PublicChatPreflightChecks, TestTranslationCheck } from '../../shared/public-chat/public-chat-status.ts';
import { validatePublicChatConfiguration } from '../public-chat-settings.ts';
import { checkRateLimits, failedCheck, RELAY_CHECK_FAILED, type RelayChecks } from '../relay/rate-limits.ts';
import { validateVodIveziCredentials } from '../relay/vodivezi-credentials.ts';
import { expectedReplyLanguage } from '../translation/languages.ts';
import { assessPublicChatTranslationOutput } from '../translation/output-assessment.ts';
import type { PublicChatTranslationRequest } from '../translation/public-chat-translation.ts';
import { checkConsent, type ChatPorts } from './chat-ports.ts';

/**
 * The starting values of a run that stops early. In a full run the results are spread over them,
 * and what no check replaces keeps its text here.
 */
const NOT_CHECKED: Omit<PublicChatPreflightChecks, 'configuration'> = {
  translation: { status: 'not_run', message: '尚未检查内部双向翻译' },
  transport: { status: 'not_run', message: '尚未检查 VodIvezi 授权与额度' },
  replyPermission: { status: 'unknown', message: '发送权限及 TikTok 登录凭证有效性尚未验证' },
  delivery: { status: 'not_run', message: '未公开发送测试评论；真实送达需开播后取得直播事件回执' },
};

/** `assertCurrent` throws to abandon the reading. */
export async function readConfiguration(ports: ChatPorts, assertCurrent = () => {}): Promise<PublicChatConfiguration> {
  // Called before the first reading and after each `await`, so that credentials of one account are
  // never judged together with the settings of another. The default does nothing, for callers that
  // have nothing to abandon.
  assertCurrent();
  const relayCredentials = await ports.getCredentialStatus();
  assertCurrent();
  const translationCredentials = await ports.getTranslationCredentialStatus();
  assertCurrent();
  return validatePublicChatConfiguration(ports.getSettings(), relayCredentials, translationCredentials);
}

/**
 * What the steps of one run share. `assertCurrent` throws once the run is cancelled or the account
 * has changed, and belongs after every wait whose result is used.
 */
interface Preflight {
  readonly ports: ChatPorts;
  readonly signal: AbortSignal;
  readonly assertCurrent: () => void;
}

async function checkRelay({ ports, signal, assertCurrent }: Preflight): Promise<RelayChecks> {
  try {
    const { apiKey } = validateVodIveziCredentials(await ports.getCredentials());
    assertCurrent();
    // The `await` matters: without it a rejection would leave this function past the `catch`, and
    // end the whole preflight instead of this one check.
    return await checkRateLimits(apiKey, { fetch: ports.fetch, timers: ports.timers, signal });
  } catch {
    // Unreadable credentials fail this one check. A cancellation is noticed again by the next step.
    return { transport: failedCheck(RELAY_CHECK_FAILED) };
  }
}

async function testTranslation(
  { ports, signal, assertCurrent }: Preflight,
  request: PublicChatTranslationRequest,
): Promise<TestTranslationCheck> {
  assertCurrent();
  // Stands when an answer came but was no use. A call that throws replaces it with its own
  // message, which says more.
  let failure = '内部翻译未通过，请检查千问连接、模型权限、额度和目标语言';
  const result = await ports.translator.translate({ ...request, signal }).catch((error: unknown) => {
    failure = errorMessage(error);
    return null;
  });
  // Outside the `catch` above, so a cancellation during the call ends the run and is not recorded
  // as a failed translation.
  assertCurrent();
  // An answer that needed no provider call proves nothing about the connection, so it fails even
  // when its text is fine.
  return result?.providerCall && assessPublicChatTranslationOutput(result.text).ok
    ? { status: 'pass', message: '已收到有效翻译结果', actualProviderCall: true, latencyMs: result.latencyMs }
    : failedCheck(failure);
}

async function checkTranslation(preflight: Preflight): Promise<PublicChatPreflightChecks['translation']> {
  const incoming = await testTranslation(preflight, {
    text: 'Hello, welcome.',
    sourceLanguage: 'en',
    targetLanguage: 'zh',
  });
  // Runs even if the first direction failed, so both results can be shown. The summary names the
  // first failure: with incoming passed and outgoing failed, it carries the outgoing message.
  const outgoing = await testTranslation(preflight, {
    text: '你好，欢迎。',
    sourceLanguage: 'zh',
    targetLanguage: expectedReplyLanguage(preflight.ports.getTargetLanguage()),
  });
  const failed = [incoming, outgoing].find(({ status }) => status !== 'pass');
  return failed
    ? { ...failedCheck(`内部双向翻译检查未完成，${failed.message}`), incoming, outgoing }
    : { status: 'pass', message: '外语转中文及中文回复转目标语已完成；译文质量仍需人工确认', incoming, outgoing };
}

async function runChecks(preflight: Preflight): Promise<PublicChatPreflightChecks> {
  await checkConsent(preflight.ports);
  const { ready, errors } = await readConfiguration(preflight.ports, preflight.assertCurrent);
  // An incomplete configuration ends the run before any request to the relay or the translator.
  // Only the first error is told.
  if (!ready) return { configuration: failedCheck(errors[0] ?? '公屏尚未启用'), ...NOT_CHECKED };
  // `checkRelay` turns its failures into a result, so a refused relay key does not keep the
  // translations from being tried.
  const relay = await checkRelay(preflight);
  const translation = await checkTranslation(preflight);
  return {
    configuration: { status: 'pass', message: '公屏及千问翻译配置已保存' },
    ...NOT_CHECKED,
    ...relay,
    translation,
  };
}

/** Fails as a whole when `signal` is aborted or the account changes; every other problem is a failed check. */
export async function runPreflight(ports: ChatPorts, signal: AbortSignal) {
  const startedAt = ports.now();
  // Remembered at the start and compared on each check; a change of account in between makes the
  // results worthless.
  const account = ports.getScope();
  function assertCurrent(): void {
    if (signal.aborted || ports.getScope() !== account) throw new Error('公屏预检已取消或会员账号已变化，请重新检查');
  }
  const checks = await runChecks({ ports, signal, assertCurrent });
  assertCurrent();
  const { configuration, translation, transport, replyPermission } = checks;
  // A reply permission that is still 'unknown' does not spoil the result, only one that has
  // 'failed'. `delivery` is left out, because nothing is posted that could prove it.
  const ok =
    [configuration, translation, transport].every(({ status }) => status === 'pass') &&
    replyPermission.status !== 'failed';
  // `ready` and `actualProviderConnection` stay false even when all checks pass, since no room was
  // entered. The latency is held at 0 or more in case the clock was set back during the run.
  return {
    ok,
    ready: false,
    actualProviderConnection: false,
    latencyMs: Math.max(0, ports.now() - startedAt),
    checks,
  } as const;
}
