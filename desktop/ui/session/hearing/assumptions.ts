// What we assume of a provider, each thing once. No provider promises any of it: the numbers were found in simulated
// evenings, and the first ones with a real provider may change them. Where a connection is replaced for nothing, the
// runtime events have `provider.runtime_fault_generation_sealed` in a good sale. `npm run stand-ins:talk` asks the real
// ones how late they are.

/**
 * It says something within this time while somebody speaks on and on. Too short: one that is silent until the end of a
 * long sentence is replaced for nothing. Too long: for that time, nobody hears a translation when it hangs.
 */
export const UPSTREAM_STALL_TIMEOUT_MS = 12_000;

/**
 * It answers any speech within this time: a busy one comes up to 20 seconds late. Too short: that one is replaced for
 * nothing, also where the seller hardly speaks. Too long: a single sentence waits for that time when it hangs, and from
 * 40 seconds on, the first words are lost that it only writes down.
 */
export const ANSWERS_WITHIN_MS = 30_000;

/**
 * It notices speech at most so much later than we do. Too short: what it is about to notice counts as left out, and a
 * correction cuts off the first words of a sentence. Too long: what it has really left out is not sent again.
 */
export const NOTICES_WITHIN_MS = 3000;

/**
 * Qwen ends a session in which it hears nobody only after so much sound. Too long: after an outage, a song is sent to one
 * connection after another. Too short: what was said behind that song is lost.
 */
export const ENDS_UNHEARD_AFTER_MS = 50_000;

/** It answers the request to finish within this time. Too short: each pause over music becomes an outage. */
export const FINISHES_WITHIN_MS = 8000;

/**
 * It hears at least so much faster than people speak, or it would never catch up after an outage. Too high: what was
 * said in an outage is lost when the line drops again before all of that is translated.
 */
export const SLOWEST_HEARING = 1.2;

/** So much of a sentence may lie outside of the places that it names. Too short: the room seems as loud as a voice. */
export const PLACE_ERROR_MS = 1000;

/** A sentence may go on for so long after the end that it reports. Too short: its last words count as left out. */
export const LATEST_END_MS = 3000;

/** It may place a translation so much later than the sentence. Too short: some sentences are translated twice. */
export const TRANSLATION_PLACE_ERROR_MS = 1500;

/**
 * A busy Qwen begins within this time to translate what it could not write down. Too short: each such sentence ends
 * the connection.
 */
export const TRANSLATION_BEGINS_WITHIN_MS = 8000;

/**
 * Qwen tells within this time after the end of an answer whether it is whole. Too short: half a translation passes for a
 * whole one. Too long: where it never tells, each translation is so much later.
 */
export const JUDGES_ANSWER_WITHIN_MS = 500;

/**
 * When the seller speaks on, Qwen may break off its answer, within this time after it has noticed him. Too short: each
 * time costs a connection. Too long: what it has broken off for another reason is not tried again.
 */
export const INTERRUPTS_WITHIN_MS = 1000;

/**
 * Where Qwen does not say what it has translated, that is all that was said so long ago. Too short: a lost connection
 * takes a sentence away. Too long: it repeats more than the last one.
 */
export const LATEST_TRANSLATION_MS = 10_000;
