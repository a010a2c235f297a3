// How a reply may be adjusted in tone for each market, and which facts must never change.
import type { MarketToneHint } from '../../shared/business/assistant-dashboard.ts';
import { BUSINESS_MARKETS } from '../../shared/host/settings.ts';
import { isOneOf } from '../../shared/values.ts';
import { optionalText } from './text-rules.ts';

/**
 * Looked up by any market that passes the check against `BUSINESS_MARKETS`, so each market listed
 * there needs an entry here.
 */
const MARKET_TONES = {
  neutral: { label: '中性', instruction: '保持清楚、礼貌和直接，只可调整称呼、礼貌程度和致谢表达。' },
  us: { label: '美国市场', instruction: '表达可以简洁、友好、直接，只可调整称呼、礼貌程度和致谢表达。' },
  uk: { label: '英国市场', instruction: '表达保持克制、礼貌，只可调整称呼、礼貌程度和致谢表达。' },
  southeast_asia: {
    label: '东南亚市场',
    instruction: '表达保持友好、尊重，可增加合适称呼或感谢，但不得增加业务事实。',
  },
};

export function getMarketToneHint(given?: unknown): MarketToneHint {
  // Case does not matter, and a missing or blank value means neutral: "US" becomes "us". Anything
  // else outside the list raises an error instead of falling back, so a mistyped market is
  // noticed.
  const market = optionalText(given, '市场语气', 40).toLowerCase() || 'neutral';
  if (!isOneOf(market, BUSINESS_MARKETS)) throw new Error('市场语气仅支持 neutral、us、uk、southeast_asia');
  return {
    market,
    ...MARKET_TONES[market],
    factsMustRemainUnchanged: true,
    allowedChanges: ['礼貌程度', '称呼', '致谢表达'],
    forbiddenChanges: ['价格', '数字', '币种', '库存', '时效', '功效', '承诺'],
  };
}
