// What the command line and the environment ask of this run.
import { resolve } from 'node:path';

export interface LaunchOptions {
  readonly supportModeAllowed: boolean;
  /** Where a launch that finds another one running leaves its evidence. */
  readonly secondInstanceProbePath: string | null;
}

/** The value of the first `name=value`, without the quotes that Windows shortcuts leave around it. */
function switchValue(argv: readonly string[], name: string): string | undefined {
  const argument = argv.find((candidate) => candidate.startsWith(`${name}=`));
  return argument?.slice(name.length + 1).replace(/^"|"$/g, '');
}

export function readLaunchOptions(argv: readonly string[]): LaunchOptions {
  const probePath = switchValue(argv, '--second-instance-probe');
  return {
    supportModeAllowed: argv.includes('--support'),
    secondInstanceProbePath: probePath ? resolve(probePath) : null,
  };
}
