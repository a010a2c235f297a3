// The gate of a session's stop, and of its pause: a second request joins the one that is running.
import { SingleFlight } from '../../src/shared/async.ts';

export class SingleFlightStop {
  readonly #flight = new SingleFlight<void>();

  get stopping(): boolean {
    return this.#flight.running !== null;
  }

  stop(action: () => void | Promise<void>): Promise<void> {
    return this.#flight.run(action);
  }

  /** Fails if the running stop fails. */
  waitForStop(): Promise<void> {
    return this.#flight.running ?? Promise.resolve();
  }
}
