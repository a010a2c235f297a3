// A translation model may repeat itself without end. Spoken whole, that would hold up every later sentence for minutes.

const TIMES = 4;
/** Some seconds of speech: a seller does say "Buy it! Buy it! Buy it!". */
const SHORTEST_LENGTH = 60;
const LONGEST_PIECE = 200;

/** Whether a text ends in the same piece again and again. */
export function endsInRepeats(text: string): boolean {
  for (let length = 1; length <= LONGEST_PIECE && length * TIMES <= text.length; length++) {
    const times = Math.max(TIMES, Math.ceil(SHORTEST_LENGTH / length));
    if (text.endsWith(text.slice(-length).repeat(times))) return true;
  }
  return false;
}
