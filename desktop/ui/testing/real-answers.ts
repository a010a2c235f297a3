// Lets a real host answer a test's page, through the real bridge.
import type { BridgeMember } from '../../src/shared/bridge/bridge-sides.ts';
import { members } from '../bridges/host-bridge.ts';
import type { Answers } from './scripted-host.ts';

export function realAnswers(real: { ask(member: BridgeMember, ...values: unknown[]): Promise<unknown> }): Answers {
  return members({
    request: (member, ...values) => real.ask(member as BridgeMember, ...values),
    listen: () => () => {},
  }) as Answers;
}
