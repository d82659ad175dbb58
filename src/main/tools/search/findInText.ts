export interface TextMatch {
  matchOffset: number;
  excerpt: string;
}

/** On each side of a match: some documents are one long line. */
const MOST_CHARS_AROUND = 1000;

const lineStart = (text: string, offset: number): number =>
  offset === 0 ? 0 : text.lastIndexOf('\n', offset - 1) + 1;

function lineEnd(text: string, offset: number): number {
  const end = text.indexOf('\n', offset);
  return end === -1 ? text.length : end;
}

/** Where a text stands in another, whatever its case, each time with the lines around it. */
export function* findInText(text: string, query: string, contextLines: number): Generator<TextMatch> {
  for (const { index, 0: match } of text.matchAll(new RegExp(RegExp.escape(query), 'gi'))) {
    let start = lineStart(text, index);
    let end = lineEnd(text, index);
    for (let line = 0; line < contextLines && start > 0; line++) start = lineStart(text, start - 1);
    for (let line = 0; line < contextLines && end < text.length; line++) end = lineEnd(text, end + 1);
    start = Math.max(start, index - MOST_CHARS_AROUND);
    end = Math.min(end, index + match.length + MOST_CHARS_AROUND);
    yield { matchOffset: index, excerpt: text.slice(start, end) };
  }
}
