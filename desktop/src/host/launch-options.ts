// Parses the command-line options of this run, apart from those of the release tests.
import { firstPath } from '../qa/modes/switches.ts';

interface LaunchOptions {
  readonly supportModeAllowed: boolean;
  /** The file in which a second launch records that another instance was running. */
  readonly secondInstanceProbePath: string | null;
}

export function readLaunchOptions(argv: readonly string[]): LaunchOptions {
  return {
    supportModeAllowed: argv.includes('--support'),
    secondInstanceProbePath: firstPath(argv, '--second-instance-probe='),
  };
}
