// Cuts CSV text into records, as spreadsheets write it. A quote has a meaning only at the start of a field.

const LINE_BREAKS = '\r\n';

/** Returns the text between the quote at `start` and its closing quote, and the position after that. */
function quotedSection(text: string, start: number): { content: string; end: number } {
  let quote = text.indexOf('"', start + 1);
  while (quote !== -1 && text[quote + 1] === '"') quote = text.indexOf('"', quote + 2);
  if (quote === -1) throw new Error('CSV 存在没有闭合的双引号');
  return { content: text.slice(start + 1, quote).replaceAll('""', '"'), end: quote + 1 };
}

/** Fields are not trimmed. A record whose fields are all empty is dropped, and so is the gap inside a CR LF. */
export function csvRecords(text: string): string[][] {
  const records: string[][] = [];
  let fields: string[] = [];
  let position = text.startsWith('\uFEFF') ? 1 : 0;
  while (position <= text.length) {
    const quoted = text[position] === '"' ? quotedSection(text, position) : { content: '', end: position };
    let end = quoted.end;
    while (end < text.length && text[end] !== ',' && !LINE_BREAKS.includes(text.charAt(end))) end++;
    fields.push(quoted.content + text.slice(quoted.end, end));
    position = end + 1;
    if (text[end] === ',') continue;
    if (fields.some(Boolean)) records.push(fields);
    fields = [];
  }
  return records;
}
