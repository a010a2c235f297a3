// Tells the host where the caption box is, so that the rest of the window can let the mouse through.
import type { Rectangle } from '../../src/shared/geometry.ts';

export interface CaptionReporterOptions {
  /** Null while the box is invisible. */
  readonly measure: () => Rectangle | null;
  readonly send: (bounds: Rectangle | null) => Promise<{ accepted: boolean }>;
  readonly atNextFrame: (run: () => void) => void;
}

export class CaptionReporter {
  readonly #options: CaptionReporterOptions;
  #waitingForFrame = false;
  /** The last report sent to the host. */
  #sent: { readonly json: string } | null = null;

  constructor(options: CaptionReporterOptions) {
    this.#options = options;
  }

  /**
   * Sends at most one report per animation frame, and only when the rectangle has changed. It never asks whether the page is
   * hidden: one that lies under another window counts as hidden, but is still drawn and captured. The host knows whether its
   * window is shown.
   */
  report(): void {
    if (this.#waitingForFrame) return;
    this.#waitingForFrame = true;
    this.#options.atNextFrame(() => {
      this.#waitingForFrame = false;
      void this.#sendChange(this.#options.measure());
    });
  }

  /** Reports even an unchanged rectangle. Call it when the host has forgotten the rectangle. */
  reportEvenIfUnchanged(): void {
    this.#sent = null;
    this.report();
  }

  async #sendChange(bounds: Rectangle | null): Promise<void> {
    const report = { json: JSON.stringify(bounds) };
    if (report.json === this.#sent?.json) return;
    this.#sent = report;
    try {
      if ((await this.#options.send(bounds)).accepted) return;
    } catch (error) {
      console.error('字幕交互区域更新失败', error);
    }
    if (this.#sent === report) this.#sent = null;
  }
}
