// An opening that a platform's server speaks by itself, and whether the audience has heard all of it.
import { isSha256Hex } from '../../../src/shared/sha256.ts';
import type { SpeechItem } from '../speech-core/speech-item.ts';
import type { TimeStretchMetric } from './catch-up.ts';
import type { SplitTtsPlayerConfig } from './player-options.ts';

const MAX_OPENING_LENGTH = 240;

/**
 * Queues the opening on construction. Its state leaves `pending` at most once, so the first
 * outcome stands.
 */
export class ServerOpening {
  readonly itemId: string;
  readonly textSha256: string;
  #state: 'pending' | 'completed' | 'failed' = 'pending';

  constructor(
    grant: Required<SplitTtsPlayerConfig>['serverOpeningText'],
    enqueue: (text: string) => SpeechItem | null,
  ) {
    const { text, textSha256 } = grant;
    // Checked before anything is queued. The length counts UTF-16 units: 240 pass, 241 throw.
    if (!text.trim() || text.length > MAX_OPENING_LENGTH || !isSha256Hex(textSha256)) {
      throw new Error('Invalid hosted opening grant');
    }
    const item = enqueue(text);
    if (!item) throw new Error('Hosted opening could not be queued');
    this.itemId = item.id;
    this.textSha256 = textSha256;
  }

  get state() {
    return this.#state;
  }

  cueEnded({ itemId, synthesisComplete }: TimeStretchMetric): void {
    // A cue can play out although its synthesis was cut off. That counts as failed, since part of
    // the text was not heard.
    if (itemId === this.itemId && this.#state === 'pending') this.#state = synthesisComplete ? 'completed' : 'failed';
  }

  /**
   * Has no effect once the opening has completed.
   */
  fail(): void {
    if (this.#state === 'pending') this.#state = 'failed';
  }
}
