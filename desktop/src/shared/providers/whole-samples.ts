// A provider may cut its audio anywhere, also in the middle of a 16-bit sample.

/** Returns a function that takes one sound's packets and returns their whole samples. Half a one waits for the next. */
export function wholeSamples(): (packet: Uint8Array) => Uint8Array<ArrayBuffer> {
  let half = new Uint8Array(0);
  return (packet) => {
    const bytes = new Uint8Array(half.length + packet.length);
    bytes.set(half);
    bytes.set(packet, half.length);
    const end = bytes.length - (bytes.length % 2);
    half = bytes.slice(end);
    return bytes.subarray(0, end);
  };
}
