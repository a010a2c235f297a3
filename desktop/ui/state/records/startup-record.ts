// What the start-up leaves behind. The entry writes each field once.
import type { BootstrapReply } from '../../../src/shared/bridge/bootstrap.ts';

export class StartupRecord {
  /** Null until the host has answered, and for good after a start-up that failed there. */
  bootstrapReply: BootstrapReply | null = null;
  shellMounted = false;
  /** Also once the wait for them has been given up. */
  devicesRead = false;

  keepBootstrapReply(reply: BootstrapReply): void {
    this.bootstrapReply = reply;
  }

  noteShellMounted(): void {
    this.shellMounted = true;
  }

  noteDevicesRead(): void {
    this.devicesRead = true;
  }
}
