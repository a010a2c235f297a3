// A fixture for the soak, and the switches that start one.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CandidateSoakFixture } from '../../shared/qa/candidate-soak.ts';
import { CONTROLLED_SOAK_FLAG } from '../soak/candidate-soak-runtime.ts';

/** Sentences come faster than they are played, so that the queue fills up and drops. */
export const soakFixture: CandidateSoakFixture = {
  evidenceClass: 'simulated-candidate-soak-fixture',
  simulated: true,
  actualProviderCall: false,
  tickMs: 20,
  interSentenceMs: 50,
  sentences: [
    { id: 'short', audioDurationMs: 80 },
    { id: 'long', audioDurationMs: 250 },
  ],
};

export const soakEvidenceIn = (profile: string) => join(profile, 'soak-evidence.json');

/** Writes the fixture into the isolated folder. */
export function prepareSoak(
  profile: string,
  durationMs: number,
  fixture: string | Uint8Array = JSON.stringify(soakFixture),
) {
  const fixturePath = join(profile, 'soak-fixture.json');
  writeFileSync(fixturePath, fixture);
  return [
    CONTROLLED_SOAK_FLAG,
    `--candidate-soak-duration-ms=${durationMs}`,
    `--candidate-soak-fixture=${fixturePath}`,
    `--candidate-soak-evidence=${soakEvidenceIn(profile)}`,
    '--candidate-soak-run-id=candidate-soak-release-check',
  ];
}
