// The platform's prices in beans, as the workbench lists them.
import { beansPerThousand, perMinuteBeans, type PriceItem } from '../../../src/shared/membership/bean-pricing.ts';

const ITEM_NAMES = new Map([
  ['audio_input_token', '听取语音'],
  ['text_output_token', '生成译文'],
  ['audio_output_token', '生成译音'],
]);

export function priceLines(items: readonly PriceItem[]): string[] {
  const minute = perMinuteBeans(items);
  if (!minute) return [];
  const units = items.flatMap(({ item, price }) =>
    ITEM_NAMES.has(item) ? `${ITEM_NAMES.get(item)} ${beansPerThousand(price)} 豆` : [],
  );
  return [
    `每分钟约 ${minute.typical} 豆；不说话时约 ${minute.silence} 豆，一直说话时约 ${minute.continuous} 豆。`,
    `每千个计量单位：${units.join('，')}。`,
  ];
}
