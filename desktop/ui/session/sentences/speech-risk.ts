// Lets the host check a sentence of the seller for risky claims, and counts the reminders that it shows.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';

export interface ReminderCounter {
  readonly liveRunning: boolean;
  countRecap(counter: 'reminders'): void;
}

export function remindSpeechRisk(
  text: string,
  host: Pick<HostBridge, 'speechRiskReminder'>,
  live: ReminderCounter,
): void {
  if (!live.liveRunning) return;
  host.speechRiskReminder(text).then(
    ({ shown }) => shown && live.countRecap('reminders'),
    // A reminder is advice: translation goes on without it.
    () => {},
  );
}
