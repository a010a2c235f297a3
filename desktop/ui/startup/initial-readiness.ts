// Where a window that has just opened begins: in the live view if a session could start, otherwise in setup.
import type { Settings } from '../../src/shared/host/settings.ts';

export interface InitialFacts {
  readonly settings: Pick<Settings, 'apiSource' | 'connectionMode' | 'proxyBaseUrl' | 'outputMode'>;
  readonly membershipAllowsStart: boolean;
  readonly serviceReady: boolean;
  /** The public chat is off, or its configuration is complete. */
  readonly chatReady: boolean;
}

function isServiceConfigured({ settings, serviceReady }: InitialFacts): boolean {
  if (settings.outputMode === 'original') return true;
  const usesProxy = settings.apiSource !== 'platform' && settings.connectionMode === 'proxy';
  return usesProxy ? settings.proxyBaseUrl !== '' : serviceReady;
}

export function initialReadiness(facts: InitialFacts) {
  const { membershipAllowsStart } = facts;
  const couldTranslate = membershipAllowsStart && isServiceConfigured(facts);
  const ready = couldTranslate && facts.chatReady;
  return {
    section: membershipAllowsStart ? 'audio' : 'membership',
    view: ready ? 'anchor' : 'setup',
    readiness: ready ? 'configured' : 'needs-setup',
    area: couldTranslate ? 'public-chat' : 'configuration',
    detail: membershipAllowsStart ? '' : '请先登录有效会员账号；会员到期、暂停或冻结时不能开始翻译。',
  } as const;
}
