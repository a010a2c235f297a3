// Numbers every connection attempt, and knows which connection's output counts.

export class ProviderConnectionGenerationFence {
  #lastIssuedGeneration = 0;
  #activeGeneration = 0;

  /** 0 while no connection is current. */
  get activeGeneration(): number {
    return this.#activeGeneration;
  }

  issue(): number {
    return ++this.#lastIssuedGeneration;
  }

  activate(generation: number): void {
    if (!Number.isSafeInteger(generation) || generation <= 0)
      throw new Error('Provider connection generation must be a positive safe integer');
    if (generation > this.#lastIssuedGeneration)
      throw new Error('Provider connection generation was not issued by this fence');
    this.#activeGeneration = generation;
  }

  /** Returns the generation that was active, or 0. */
  invalidate(): number {
    const invalidated = this.#activeGeneration;
    this.#activeGeneration = 0;
    return invalidated;
  }

  accepts(generation: number): boolean {
    return generation > 0 && generation === this.#activeGeneration;
  }
}
