// Plays a fixture's sentences through the real speech queue without any sound, and notes how each item ended.
import type { CandidateSoakFixture } from '../../src/shared/qa/candidate-soak.ts';
import { SynchronizedSpeechQueue } from '../audio/speech-core/speech-queue.ts';
import { candidateCueIndex } from './soak-measures.ts';

export const QUEUE_CAPACITY = 16;
const CANCELLED = 'soak_deadline_cancelled';

export function createSimulatedPlayback({ sentences, interSentenceMs }: CandidateSoakFixture, now: () => number) {
  const enqueuedIds: string[] = [];
  const finishedIds: string[] = [];
  const droppedIds: string[] = [];
  /** Items that the queue holds on to although they have ended. */
  const keptIds: string[] = [];
  /** The oldest first. Only these can be dropped by the queue, so a step never looks at the hours of items before them. */
  const waitingIds = new Set<string>();
  let playing: { readonly id: string; remainingMs: number } | null = null;
  let maxPendingDepth = 0;
  let maxOutstandingItems = 0;
  let stoodStill = false;
  let playedInOrder = true;
  let droppedOnlyTheSurplus = true;

  const sentenceOf = (number: number) => sentences[number % sentences.length]!;
  const idFactory = () => `candidate-cue-${enqueuedIds.length}`;
  const queue = new SynchronizedSpeechQueue({ provider: 'local', maxPendingItems: QUEUE_CAPACITY, now, idFactory });

  /** As the product does, so that a heap that grows shows a leak of the queue. */
  function forget(id: string): void {
    queue.forget(id);
    if (queue.getItem(id)) keptIds.push(id);
  }

  function enqueueNext(): void {
    const name = `${sentenceOf(enqueuedIds.length).id}-${enqueuedIds.length}`;
    const { id } = queue.enqueue(`translated-${name}`, `source-${name}`);
    enqueuedIds.push(id);
    waitingIds.add(id);
  }

  function listDropped(): string[] {
    const dropped = [...waitingIds].filter((id) => queue.getItem(id)?.state === 'dropped');
    for (const id of dropped) {
      waitingIds.delete(id);
      droppedIds.push(id);
      forget(id);
    }
    return dropped;
  }

  /** A full queue makes room by its oldest items, and only by as many as there are too many. */
  function listDroppedForRoom(): void {
    const surplus = [...waitingIds].slice(0, Math.max(0, waitingIds.size - QUEUE_CAPACITY));
    droppedOnlyTheSurplus &&= listDropped().join() === surplus.join();
  }

  function playNext(): void {
    const id = queue.dequeueForSynthesis()?.id;
    if (!id) return;
    playedInOrder &&= id === [...waitingIds][0];
    waitingIds.delete(id);
    queue.markReady(id);
    queue.startPlayback(id);
    playing = { id, remainingMs: sentenceOf(candidateCueIndex(id)).audioDurationMs };
  }

  return {
    beginStep(elapsedMs: number): void {
      while (elapsedMs >= enqueuedIds.length * interSentenceMs) enqueueNext();
      listDroppedForRoom();
      if (!playing) playNext();
      const { pendingItems } = queue.getSnapshot();
      stoodStill ||= !playing && pendingItems > 0;
      maxPendingDepth = Math.max(maxPendingDepth, pendingItems);
      maxOutstandingItems = Math.max(maxOutstandingItems, pendingItems + (playing ? 1 : 0));
    },

    endStep(passedMs: number): void {
      if (!playing) return;
      playing.remainingMs -= passedMs;
      if (playing.remainingMs > 0) return;
      finishedIds.push(queue.finishPlayback(playing.id).id);
      forget(playing.id);
      playing = null;
    },

    /** Cancels what plays and drops what waits. */
    stop() {
      const cancelled = playing ? [queue.fail(playing.id, CANCELLED)] : [];
      const cancelledIds = cancelled.map(({ id }) => id);
      queue.dropPending('controlled_candidate_soak_dropped_at_deadline');
      listDropped();

      const { pendingItems, activeItemId } = queue.getSnapshot();
      const ended = new Set([...finishedIds, ...cancelledIds, ...droppedIds]);
      const cancelledTerminalStates = cancelled.map(({ id, state, errorMessage }) => ({
        id,
        businessDisposition: 'cancelled',
        terminalQueueState: state,
        terminalReason: errorMessage,
      }));
      const metrics = {
        enqueued: enqueuedIds.length,
        finished: finishedIds.length,
        cancelled: cancelledIds.length,
        dropped: droppedIds.length,
        maxPendingDepth,
        maxOutstandingItems,
        terminalStates: { finishedIds, cancelledIds, droppedIds, cancelledTerminalStates },
      };
      const drained =
        pendingItems === 0 && !activeItemId && keptIds.length === 0 && enqueuedIds.every((id) => ended.has(id));
      return { drained, stoodStill, playedInOrder, droppedOnlyTheSurplus, metrics };
    },
  };
}
