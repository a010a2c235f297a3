// The switches of the two smoke runs. Of a switch that is given twice the first counts.
import { clamp } from '../../shared/values.ts';
import { firstPath, firstValue, valuesOf } from '../modes/switches.ts';

export interface StartupSmoke {
  readonly evidencePath: string;
  /** How long it waits before it looks in the log for a blocked second launch. */
  readonly holdMs: number;
}

export interface RealApiSmoke {
  readonly evidencePath: string;
  readonly sourcePath: string | null;
  readonly proxyBaseUrl: string;
  readonly durationMs: number;
  /** A term pair that the translation must follow; both are empty when none is asked for. */
  readonly memorySource: string;
  readonly memoryTarget: string;
}

/** A quoted number is no number. */
const numberAfter = (argv: readonly string[], prefix: string) => Number(valuesOf(argv, prefix)[0]);

/** An empty path is refused: starting as usual would leave the caller waiting for a program that never ends. */
function evidencePathAfter(argv: readonly string[], prefix: string): string | null {
  const path = firstPath(argv, prefix);
  if (!path && valuesOf(argv, prefix).length > 0) throw new Error(`烟测参数缺少证据文件路径：${prefix}`);
  return path;
}

export function parseStartupSmoke(argv: readonly string[]): StartupSmoke | null {
  const evidencePath = evidencePathAfter(argv, '--smoke-test=');
  if (!evidencePath) return null;
  return { evidencePath, holdMs: clamp(numberAfter(argv, '--smoke-hold-ms=') || 0, 0, 15_000) };
}

export function parseRealApiSmoke(argv: readonly string[]): RealApiSmoke | null {
  const evidencePath = evidencePathAfter(argv, '--real-api-smoke=');
  if (!evidencePath) return null;
  return {
    evidencePath,
    sourcePath: firstPath(argv, '--real-api-source='),
    proxyBaseUrl: firstValue(argv, '--proxy-base-url='),
    durationMs: clamp(numberAfter(argv, '--real-api-duration-ms=') || 20_000, 5000, 90_000),
    memorySource: firstValue(argv, '--real-api-memory-source='),
    memoryTarget: firstValue(argv, '--real-api-memory-target='),
  };
}
