// Numbers each opening of the microphone, so that a late callback of an old one is refused, and stops input only once.

export class InputStopLifecycle {
  #generation = 0;
  #acceptingInput = false;
  #isOpen = false;
  #stop: Promise<void> | null = null;
  #stopping = false;

  /** A stop has begun and not ended yet. */
  get stopping(): boolean {
    return this.#stopping;
  }

  /** The number of the latest opening. */
  get generation(): number {
    return this.#generation;
  }

  /** The microphone is open, and its audio may be uploaded. This stays true for the tail after a stop. */
  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Returns the number of a new opening. The caller opens the device, and then calls `noteOpened`. */
  open(): number {
    if (this.#stopping) throw new Error('上一场输入停止尚未完成');
    this.#isOpen = false;
    this.#acceptingInput = true;
    this.#stop = null;
    return ++this.#generation;
  }

  noteOpened(): void {
    this.#isOpen = true;
  }

  /** What `send` uploads counts as the microphone's, although that is closed. */
  uploadWhileLost(send: () => void): void {
    const wasOpen = this.#isOpen;
    this.#isOpen = true;
    send();
    this.#isOpen = wasOpen;
  }

  accepts(generation: number): boolean {
    return this.#acceptingInput && generation === this.#generation;
  }

  /** `seal` runs inside this call, when input is already refused. The first stop since `open` wins. */
  stop<Sealed>(
    seal: (generation: number) => Sealed,
    drain: (sealed: Sealed, generation: number) => Promise<void>,
  ): Promise<void> {
    if (this.#stop) return this.#stop;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const generation = this.#generation++;
    this.#stop = promise;
    this.#stopping = true;
    this.#acceptingInput = false;
    Promise.try(() => drain(seal(generation), generation))
      .finally(() => (this.#stopping = false))
      .then(resolve, reject);
    return promise;
  }
}
