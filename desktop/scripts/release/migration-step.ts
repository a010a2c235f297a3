// The migration audit as a step of the release check.
import { compareMigrationStateSummaries } from '../../src/qa/migration/comparison.ts';
import { isSameFile, readMigrationVaultIdentity } from '../../src/qa/migration/file-identity.ts';
import { scanDirectoryForSensitiveMarkers } from '../../src/qa/migration/marker-scan.ts';
import type { MigrationStateSummary } from '../../src/qa/migration/state-summary.ts';
import { seedProfile } from '../../src/qa/migration/testing/seeded-profile.ts';
import type { RunnableStep } from './run-steps.ts';

/** A test passes a `seed` that plants a fault. */
export const migrationAudit = (seed = seedProfile): RunnableStep => ({
  name: 'migration audit',
  standIns: ["the older version; this version's stores wrote the folder, so nothing is shown about an upgrade"],
  async run({ folder, launch }) {
    const { rootPath, outputPath, vaultPath, args, fixture, written } = await seed(folder('migration-audit'));
    const vault = readMigrationVaultIdentity(vaultPath);
    const read = (await launch({ args }).passed(outputPath)) as unknown as MigrationStateSummary;
    // The audit itself knows the records only by their ids.
    const kept = Object.entries(compareMigrationStateSummaries(written, read, false));
    const lost = kept.flatMap(([check, holds]) => (holds ? [] : check));
    if (lost.length > 0) throw new Error(`The program reads other records than were written: ${lost.join(', ')}`);
    if (!isSameFile(vault, readMigrationVaultIdentity(vaultPath))) throw new Error('The vault was changed.');
    // Every file, not only those that a backup may carry: the log and the evidence are among them.
    const leaks = scanDirectoryForSensitiveMarkers(rootPath, fixture.sensitiveMarkers);
    if (leaks.length > 0) throw new Error(`The placeholder credential stands in the clear in ${leaks.join(', ')}`);
  },
});
