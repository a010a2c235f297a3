/** A failure whose message tells the seller what to do. Any other failure of the parser gets one general message. */
export class Refusal extends Error {}
