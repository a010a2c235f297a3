// The report as lines of text: the answers to the questions, and both conversations side by side.
import type { Message } from '../client.ts';
import { createNotes, seconds } from '../notes.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import { describeEnding, type Conversation } from './conversation.ts';
import type { Evidence } from './observations.ts';
import { QUESTIONS, type Question } from './questions.ts';

/**
 * Both `VERDICTS` and `answersOf` build the text with this, because `answerLines` finds its rows
 * by comparing whole verdicts.
 */
const different = (cost: string) => `DIFFERENT: ${cost}`;
/** In the order in which they are worth reading. */
const VERDICTS = [...Object.keys(QUESTIONS).map(different), 'not seen', 'as assumed'];

/**
 * Keeps the texts of a question and drops `of` and `see`, which have done their work by then.
 */
export interface Answer extends Pick<Question, 'question' | 'assumed' | 'file'> {
  /**
   * Has to be one of `VERDICTS`; `answerLines` would leave out a row with any other.
   */
  readonly verdict: string;
  /**
   * The title and not the id, which is why `summaryOf` looks the title up before it filters.
   */
  readonly service: string;
  readonly seen: string;
}

export function answersOf(id: SpeechServiceId, evidence: Evidence): readonly Answer[] {
  const answer = (cost: string, { question, assumed, file, see }: Question): Answer => {
    const { asAssumed, seen } = see(evidence, id);
    // Null has to be asked for first. It is falsy, so it would otherwise count as different.
    const verdict = asAssumed === null ? 'not seen' : asAssumed ? 'as assumed' : different(cost);
    return { verdict, service: speechServices[id].title, question, assumed, file, seen };
  };
  // The key of each group is the cost, and its order is kept, so the answers come with the worst
  // first.
  return Object.entries<readonly Question[]>(QUESTIONS).flatMap(([cost, questions]) =>
    questions.filter(({ of }) => of.includes(id)).map((question) => answer(cost, question)),
  );
}

export function summaryOf(answers: readonly Answer[], id: SpeechServiceId): string {
  const verdicts = answers.filter(({ service }) => service === speechServices[id].title).map(({ verdict }) => verdict);
  // Compares beginnings, so that differences of every cost are counted together.
  const count = (wanted: string) => verdicts.filter((verdict) => verdict.startsWith(wanted)).length;
  return ['DIFFERENT', 'as assumed', 'not seen'].map((wanted) => `${count(wanted)} ${wanted}`).join(', ');
}

export function answerLines(answers: readonly Answer[]): readonly string[] {
  // Goes through the same padding as the answers, so that the headings stand above their columns.
  // Its empty verdict keeps it from getting a line with a file.
  const header = { verdict: '', service: '', question: '', assumed: 'we assume', file: '', seen: 'seen' };
  // Sorts by verdict and keeps the given order within each, so several services can be mixed in
  // one table.
  const rows = [header, ...VERDICTS.flatMap((wanted) => answers.filter(({ verdict }) => verdict === wanted))];
  const columns = (['verdict', 'service', 'question', 'assumed'] as const).map((name) => {
    // The longest cell sets the width, the heading included.
    const width = Math.max(...rows.map((row) => row[name].length));
    return rows.map((row) => row[name].padEnd(width));
  });
  // `seen` comes last and needs no padding. Where it is empty, `trimEnd` removes the spaces that
  // the columns leave behind.
  return rows.flatMap(({ verdict, file, seen }, row) => [
    [...columns.map((column) => column[row]), seen].join('  ').trimEnd(),
    ...(verdict.startsWith('DIFFERENT') ? [`    We assume it in ${file}`] : []),
  ]);
}

interface Entry {
  readonly atMs: number;
  /**
   * The only thing that `align` compares; times and notes may differ within a pair.
   */
  readonly event: string;
  readonly note: string;
}

function describeFields({ fields, text = '' }: Message): string {
  // The name is printed on a line of its own, and the numbering would differ in each conversation,
  // so these are left out. A message without fields shows its text.
  const { type: _named, event: _numbered, event_id: _random, ...rest } = fields ?? { text };
  return JSON.stringify(rest);
}

/** Comes each second, so that only the first one is printed. */
const SILENCE_REPORT = 'audioMuted';

function entriesOf(talk: Conversation, voiceRate: number): readonly Entry[] {
  const noteOf = createNotes(voiceRate, describeFields);
  const firstReport = talk.heard.find(({ event }) => event === SILENCE_REPORT);
  // Compared by identity, so exactly one report stays, at the time when it first came.
  const printed = talk.heard.filter((message) => message.event !== SILENCE_REPORT || message === firstReport);
  const entries = printed.flatMap((message) => {
    const note = noteOf(message);
    // A note of null means that the message gets no entry of its own.
    return note === null ? [] : { atMs: message.atMs, event: message.event, note };
  });
  // Added to both sides, so each has at least one entry and the two endings can be paired.
  return [...entries, { atMs: talk.endedAtMs, event: 'closed', note: describeEnding(talk) }];
}

/**
 * At least one side is set, which `sideBySide` relies on when it takes the event from either.
 */
type Pair = readonly [left: Entry | undefined, right: Entry | undefined];

/** Puts as many equal events as possible beside each other, and leaves the order of both sides as it was. */
function align(left: readonly Entry[], right: readonly Entry[]): readonly Pair[] {
  /** How many pairs the rests from here on can make. */
  const pairs = Array.from({ length: left.length + 1 }, () => new Uint32Array(right.length + 1));
  // Beyond the end of one side this compares with undefined and is false. The loops below never
  // ask when both sides are at their end.
  const match = (row: number, column: number) => left[row]?.event === right[column]?.event;
  // Goes backwards, because each cell needs those below and to the right of it. The extra row and
  // column stay 0, as an empty rest makes no pairs.
  for (let row = left.length - 1; row >= 0; row--)
    for (let column = right.length - 1; column >= 0; column--)
      pairs[row]![column] = match(row, column)
        ? pairs[row + 1]![column + 1]! + 1
        : Math.max(pairs[row + 1]![column]!, pairs[row]![column + 1]!);

  const aligned: Pair[] = [];
  let [row, column] = [0, 0];
  while (row < left.length || column < right.length) {
    // Moves on along the side that loses no pair, the left one if both are equal. For a, b, c
    // beside b, c, skipping a keeps 2 pairs and skipping b only 1, so a stands alone. When one
    // side is used up, the other goes on.
    const leftFirst =
      column === right.length || (row < left.length && pairs[row + 1]![column]! >= pairs[row]![column + 1]!);
    // Equal events are paired at once: no later pairing could make more pairs than this one.
    if (match(row, column)) aligned.push([left[row++], right[column++]]);
    else if (leftFirst) aligned.push([left[row++], undefined]);
    else aligned.push([undefined, right[column++]]);
  }
  return aligned;
}

/**
 * A missing entry still fills its ten characters, so that the times on the right stay in their
 * column.
 */
const timeOf = (entry: Entry | undefined) => (entry ? seconds(entry.atMs) : '').padStart(10);
/**
 * Two times of ten characters and two spaces, so that the notes begin below the event's name.
 */
const INDENT = ' '.repeat(22);

export function sideBySide(id: SpeechServiceId, { real, standIn }: Evidence): readonly string[] {
  const { voiceRate } = speechServices[id];
  const rows = align(entriesOf(standIn, voiceRate), entriesOf(real, voiceRate));
  const lines = rows.flatMap(([left, right]) => [
    `${timeOf(left)}${timeOf(right)}  ${(left ?? right)!.event}`,
    ...(left ? [`${INDENT}stand-in  ${left.note}`] : []),
    ...(right ? [`${INDENT}real      ${right.note}`] : []),
  ]);
  // Padded to the same ten characters as `timeOf`.
  return [`${'stand-in'.padStart(10)}${'real'.padStart(10)}`, ...lines];
}
