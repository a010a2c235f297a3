// What a minute of a platform session costs, in micro-units and in the beans that the member sees.

/** Micro-units per token, as a fraction. */
export interface TokenPrice {
  readonly numerator: number;
  readonly denominator: number;
}

export interface PriceItem {
  readonly item: string;
  readonly price: TokenPrice;
}

export interface MinuteRates {
  readonly silence: number;
  readonly typical: number;
  readonly continuous: number;
}

export const TOKENS_PER_SECOND = { audio_input_token: 8.3, text_output_token: 6, audio_output_token: 12.6 } as const;
export const TYPICAL_TALK_RATIO = 0.7;

const MICRO_PER_BEAN = 10_000;
const HOURS_FROM_MINUTES = 120;

function minuteOf(items: readonly PriceItem[], name: keyof typeof TOKENS_PER_SECOND): number | null {
  const price = items.find(({ item }) => item === name)?.price;
  if (!price || !(price.denominator > 0)) return null;
  const unit = price.numerator / price.denominator;
  return Number.isFinite(unit) && unit >= 0 ? unit * TOKENS_PER_SECOND[name] * 60 : null;
}

/** Null unless all three kinds of token have a valid price. */
export function perMinuteMicro(items: readonly PriceItem[]): MinuteRates | null {
  const input = minuteOf(items, 'audio_input_token');
  const text = minuteOf(items, 'text_output_token');
  const audio = minuteOf(items, 'audio_output_token');
  if (input === null || text === null || audio === null) return null;
  return { silence: input, typical: input + TYPICAL_TALK_RATIO * (text + audio), continuous: input + text + audio };
}

export function perMinuteBeans(items: readonly PriceItem[]): MinuteRates | null {
  const rates = perMinuteMicro(items);
  const beans = (micro: number) => Math.round(micro / MICRO_PER_BEAN);
  return rates && { silence: beans(rates.silence), typical: beans(rates.typical), continuous: beans(rates.continuous) };
}

/** At most two decimals; empty for an invalid price. */
export function beansPerThousand({ numerator, denominator }: TokenPrice): string {
  const beans = (numerator * 1000) / (denominator * MICRO_PER_BEAN);
  return denominator > 0 && Number.isFinite(beans) ? String(Number(beans.toFixed(2))) : '';
}

/** How long a balance lasts, from talking without a pause to the typical mix; empty when that cannot be calculated. */
export function playableText(micro: number | null | undefined, items: readonly PriceItem[]): string {
  const rates = perMinuteMicro(items);
  if (!rates || rates.typical <= 0 || micro == null || !Number.isFinite(micro) || micro < 0) return '';
  if (micro === 0) return '余额不足以开播';
  const shortest = Math.floor(micro / rates.continuous);
  const longest = Math.floor(micro / rates.typical);
  const span = (from: number, to: number) => (from === to ? `${from}` : `${from}～${to}`);
  const hours = (minutes: number) => Math.floor(minutes / 6) / 10;
  return longest < HOURS_FROM_MINUTES
    ? `约可直播 ${span(shortest, longest)} 分钟`
    : `约可直播 ${span(hours(shortest), hours(longest))} 小时`;
}
