// The options of the product store, and their defaults.
import { isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { newProductId } from '../entry/identifiers.ts';
import { positiveInteger, requiredText } from '../entry/value-rules.ts';

/**
 * Ten minutes. `readStoreOptions` hands it to `positiveInteger` as the fallback, next to a bound
 * of 86,400,000 ms, which is one day.
 */
export const DEFAULT_RECENT_WINDOW_MS = 600_000;
export const DEFAULT_RECENT_LIMIT = 5;

export type ProductStoreEvent = PlainRecord & { readonly eventName: string };

export interface ProductStoreOptions {
  /** Without it the store lives in memory. */
  readonly databasePath?: string;
  readonly recentWindowMs?: number;
  readonly recentLimit?: number;
  readonly now?: () => number;
  readonly idFactory?: () => string;
  /** Called after a change is committed. */
  readonly onEvent?: (event: ProductStoreEvent) => void;
}

/**
 * Checks the type alone; what the clock and the id factory return is checked at use, by
 * `timestamp` and `generateId` in the store parts.
 */
function callable<Callback>(value: Callback, label: string): Callback {
  if (typeof value !== 'function') throw new Error(`${label}必须是函数`);
  return value;
}

export function readStoreOptions(options: ProductStoreOptions): Required<ProductStoreOptions> {
  const given: unknown = options;
  if (!isPlainRecord(given)) throw new Error('商品知识库配置必须是对象');
  // These defaults apply to undefined alone. A null clock or id factory therefore reaches
  // `callable` and is refused rather than replaced.
  const { databasePath = ':memory:', now = Date.now, idFactory = newProductId, onEvent = () => {} } = options;
  return {
    databasePath: requiredText(databasePath, '商品知识库路径', 2000),
    recentWindowMs: positiveInteger(options.recentWindowMs, '最近商品窗口', 86_400_000, DEFAULT_RECENT_WINDOW_MS),
    recentLimit: positiveInteger(options.recentLimit, '最近商品数量', 20, DEFAULT_RECENT_LIMIT),
    now: callable(now, '当前时间来源'),
    idFactory: callable(idFactory, '商品编号来源'),
    onEvent: callable(onEvent, '商品知识事件接收器'),
  };
}
