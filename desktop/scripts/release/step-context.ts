// What one step of the release check works with: its folders and its launches, which all end with the step.
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { acceptAgreement } from '../../src/host/testing/started-host.ts';
import { ENABLE_FLAG, PATH_PREFIX } from '../../src/qa/modes/packaged-smoke-user-data.ts';
import { mayCleanupSecurityProfile } from '../../src/qa/security/candidate-process.ts';
import { launch, type Launch, type LaunchOptions } from './launch.ts';

/** Each suite's user-data folder, below its own folder. The application accepts no other shape. */
const PROFILE_PATHS = {
  'packaged-ui-matrix': 'profiles/default',
  'packaged-security-gates': 'profile',
  'candidate-soak': 'profile',
};

export interface Candidate {
  readonly executable: string;
  /** The steps work in the folder "test-results" below it. */
  readonly workFolder: string;
  readonly environment: NodeJS.ProcessEnv;
}

export type StepContext = ReturnType<typeof createStepContext>;

export function createStepContext({ executable, workFolder, environment }: Candidate) {
  const folders: string[] = [];
  const launches: Launch[] = [];
  const remarks: string[] = [];

  /** A new, empty folder whose name begins with the suite's. */
  function folder(suite: string): string {
    const results = join(workFolder, 'test-results');
    mkdirSync(results, { recursive: true });
    const made = realpathSync.native(mkdtempSync(join(results, `${suite}-`)));
    folders.push(made);
    return made;
  }

  return {
    folder,
    /** What the verdict says besides, passed or not. */
    remarks,

    /** A user-data folder in which the agreement is accepted, and the switches that make the program use it. */
    profile(suite: keyof typeof PROFILE_PATHS) {
      const path = join(folder(suite), PROFILE_PATHS[suite]);
      acceptAgreement(path);
      return { path, args: [ENABLE_FLAG, `${PATH_PREFIX}${path}`] };
    },

    launch(options: LaunchOptions): Launch {
      const launched = launch(executable, { ...options, environment: { ...environment, ...options.environment } });
      launches.push(launched);
      return launched;
    },

    /** Ends the launches. Returns the folders that are left: those of a failure, or of a program that would not end. */
    async close({ keepFolders }: { readonly keepFolders: boolean }): Promise<readonly string[]> {
      await Promise.all(launches.map(({ stop }) => stop()));
      if (keepFolders || !launches.every(({ state }) => mayCleanupSecurityProfile(state()))) return folders;
      for (const made of folders) rmSync(made, { recursive: true, force: true, maxRetries: 10 });
      return [];
    },
  };
}
