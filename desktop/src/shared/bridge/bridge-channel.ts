// What a bridge script gets from the platform layer, and what it gives back.

export interface BridgeChannel {
  /** Requests reach the host in the order they were made. A failure carries the host's message unchanged. */
  request(kind: string, ...values: unknown[]): Promise<unknown>;
  /** Returns a function that ends this subscription. */
  listen(kind: string, callback: (payload: unknown) => void): () => void;
}

/** The exports of a bridge script: the page finds its members, frozen, under the global `name`. */
export interface BridgeScript {
  readonly name: string;
  members(channel: BridgeChannel): object;
}
