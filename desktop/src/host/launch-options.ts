// Parses the command-line options of this run.
import { resolve } from 'node:path';
import { clamp } from '../shared/values.ts';

/** The start-up smoke run. */
export interface SmokeTest {
  readonly evidencePath: string;
  /** How long it waits before it looks in the log for a blocked second launch. */
  readonly holdMs: number;
}

/** The smoke run against a real provider. */
export interface RealApiSmoke {
  readonly evidencePath: string;
  readonly sourcePath: string | null;
  readonly proxyBaseUrl: string;
  readonly durationMs: number;
  /** A term pair that the run stores, checks and removes. */
  readonly memorySource: string;
  readonly memoryTarget: string;
}

export interface LaunchOptions {
  readonly supportModeAllowed: boolean;
  /** The file in which a second launch records that another instance was running. */
  readonly secondInstanceProbePath: string | null;
  readonly smokeTest: SmokeTest | null;
  readonly realApiSmoke: RealApiSmoke | null;
}

/** The value of the first `name=value`, without the quotes that Windows shortcuts leave around it; else empty. */
function switchValue(argv: readonly string[], name: string): string {
  const argument = argv.find((candidate) => candidate.startsWith(`${name}=`)) ?? '';
  return argument.slice(name.length + 1).replace(/^"|"$/g, '');
}

export function readLaunchOptions(argv: readonly string[]): LaunchOptions {
  const text = (name: string) => switchValue(argv, name);
  const path = (name: string) => (text(name) ? resolve(text(name)) : null);
  const smokePath = path('--smoke-test');
  const realApiPath = path('--real-api-smoke');
  const holdMs = clamp(Number(text('--smoke-hold-ms')) || 0, 0, 15_000);
  const realApiRun = {
    sourcePath: path('--real-api-source'),
    proxyBaseUrl: text('--proxy-base-url'),
    durationMs: clamp(Number(text('--real-api-duration-ms')) || 20_000, 5000, 90_000),
    memorySource: text('--real-api-memory-source'),
    memoryTarget: text('--real-api-memory-target'),
  };
  return {
    supportModeAllowed: argv.includes('--support'),
    secondInstanceProbePath: path('--second-instance-probe'),
    smokeTest: smokePath ? { evidencePath: smokePath, holdMs } : null,
    realApiSmoke: realApiPath ? { evidencePath: realApiPath, ...realApiRun } : null,
  };
}
