// Which alerts about this computer have come up, and which of them the seller has confirmed.
import type { BootstrapReply } from '../../../src/shared/bridge/bootstrap.ts';
import { LOG_WRITE_FAILURES, type OperationalWarning } from '../../../src/shared/host/operations.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { ALERT_MESSAGES, type AlertId } from '../../messages/alerts.ts';

const ALERT_IDS = Object.keys(ALERT_MESSAGES) as AlertId[];

export class AlertsRecord {
  readonly #raised = new Set<AlertId>();
  /** A full disk is reported again every few seconds, so a confirmed alert stays away for the rest of the run. */
  readonly #confirmed = new Set<AlertId>();

  /** Without those that concern nobody at present. */
  mostUrgent(idle: readonly AlertId[] = []): AlertId | undefined {
    return ALERT_IDS.find((id) => this.#raised.has(id) && !this.#confirmed.has(id) && !idle.includes(id));
  }

  noteStartUp({ previousRunUnclean, settingsRecovery, marketCompliance, operationalWarnings }: BootstrapReply): void {
    if (previousRunUnclean) this.#raised.add('unclean-run');
    if (settingsRecovery.performed)
      this.#raised.add(settingsRecovery.kind === 'backup-restored' ? 'settings-restored' : 'settings-reset');
    if (isOneOf(marketCompliance.recovery.kind, ['corrupt', 'oversized'])) this.#raised.add('market-rules-damaged');
    for (const warning of operationalWarnings) this.noteWarning(warning);
  }

  /** Only the code is read: the message may quote a path. Other warnings concern support, not the seller. */
  noteWarning({ code }: Pick<OperationalWarning, 'code'>): void {
    // The log's alone. The metrics are written so often that a virus scanner meets a write now and then, on a disk with space.
    if (isOneOf(code, LOG_WRITE_FAILURES)) this.#raised.add('disk-full');
    else if (isOneOf(code, ALERT_IDS)) this.#raised.add(code);
  }

  raise(id: AlertId): void {
    this.#raised.add(id);
  }

  confirm(id: AlertId): void {
    this.#confirmed.add(id);
  }

  /** The cause of a warning or an alert has gone. If that comes back, it is told again. */
  withdraw(code: string): void {
    // Near its limit a disk fills up every few minutes, and whoever has confirmed that would be told each time.
    if (isOneOf(code, LOG_WRITE_FAILURES)) this.#raised.delete('disk-full');
    if (!isOneOf(code, ALERT_IDS)) return;
    this.#raised.delete(code);
    this.#confirmed.delete(code);
  }
}
