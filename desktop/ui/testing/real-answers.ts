// Lets a real host answer a test's page.
import { verificationResult } from '../../src/shared/bridge/bridge-checks.ts';
import { bridgeRequests, type BridgeRequest } from '../../src/shared/bridge/bridge-contract.ts';
import type { BridgeMember } from '../../src/shared/bridge/bridge-sides.ts';
import { recordOf } from '../../src/shared/values.ts';
import type { Answers } from './scripted-host.ts';

export function realAnswers(real: { ask(member: BridgeMember, ...values: unknown[]): Promise<unknown> }): Answers {
  const answers = recordOf(Object.keys(bridgeRequests) as BridgeMember[], (member) => {
    // As the real bridge does, which packs some members' arguments into one record.
    const { shape }: BridgeRequest = bridgeRequests[member];
    return (...values: unknown[]) => real.ask(member, ...(shape ? [shape(...values)] : values));
  });
  const { requestMembershipVerification: verify } = answers;
  return {
    ...answers,
    requestMembershipVerification: async (request) => verificationResult(await verify(request)),
  } as Answers;
}
