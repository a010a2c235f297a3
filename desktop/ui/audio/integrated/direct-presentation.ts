// Every sentence's audio goes onto the graph as it arrives, so that no gap opens while audio is queued.
import type { Lineup } from './lineup.ts';

export function presentDirectly(lineup: Lineup): void {
  for (const plan of lineup.plans) {
    if (!plan.isLive) continue;
    if (!lineup.activePlan) lineup.present(plan);
    lineup.audio.playPending(plan);
    if (plan.isClosed) lineup.audio.playRest(plan);
  }
}
