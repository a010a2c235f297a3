// What we assume of a provider, each thing once. No provider promises any of it. Where nothing else is said, the number
// was tried in simulated evenings only, so the first evenings with a real provider may change it. "Events" are the
// session's runtime events.

/**
 * A provider says something within this time while somebody speaks on and on. Too short: the events tell of
 * `provider.upstream_stalled` in good sales. Too long: the viewers hear nothing for that time whenever a provider
 * hangs.
 */
export const UPSTREAM_STALL_TIMEOUT_MS = 12_000;

/**
 * It answers any speech within this time, however little that was: a busy one was simulated with up to 20 seconds. Too
 * short: sound connections are replaced in sales with long pauses. Too long: a single sentence waits for that time when
 * a provider hangs.
 */
export const ANSWERS_WITHIN_MS = 30_000;

/**
 * It says that it hears speech at most so long after we do. Too short: a correction or a renewal cuts off the first
 * words of a sentence. Too long: hardly any pause is long enough for one.
 */
export const NOTICES_WITHIN_MS = 3000;

/**
 * It answers a request to finish within this time, whatever it hears. Too short: `provider.upstream_stalled` comes in
 * every pause with music, since silence is then taken for a hang.
 */
export const FINISHES_WITHIN_MS = 3000;

/** The same for a busy one: with answers five seconds late, each pause with music had become an outage. */
export const BUSY_FINISHES_WITHIN_MS = 8000;

/**
 * It hears at least so much faster than people speak, or it would never catch up after an outage. Too high: what was
 * said in one outage is lost in the next, because it counts as translated too early.
 */
export const SLOWEST_HEARING = 1.2;

/**
 * The places in the audio that it names are wrong by up to this much. Too short: the room is taken to be as loud as the
 * seller.
 */
export const PLACE_ERROR_MS = 1000;

/**
 * A sentence may go on for so long after the end that it reports. Too short: the last words of a sentence count as
 * speech without an answer, and a sound connection is replaced half a minute later.
 */
export const LATEST_END_MS = 3000;

/** The places that it names for a sentence and for its translation differ by up to this much. */
export const TRANSLATION_PLACE_ERROR_MS = 1500;

/** A busy one translates nothing for up to this time before it begins with speech that Qwen could not write down. */
export const TRANSLATION_BEGINS_WITHIN_MS = 8000;

/**
 * A Qwen that names no places: one translation may hold several sentences, but what was said so long ago has been
 * translated.
 */
export const LATEST_TRANSLATION_MS = 10_000;
