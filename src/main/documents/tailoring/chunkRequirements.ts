const HEADINGS = [
  /^#{1,6}\s+\S/,
  /^section\s+[a-z\d]/i,
  /^[A-Z]\.\d/,
  /^[A-Z]\.\s+\S/,
  /^\d+(\.\d+)*[.)]\s+\S/,
];

const isHeadingLike = (line: string): boolean => HEADINGS.some((form) => form.test(line.trim()));

/** Cuts at headings where it can. Every part of the text is in a chunk: a long text gets larger ones. */
export function chunkRequirements(
  requirements: string,
  { maxChars = 6000, overlap = 200, maxChunks = 12 } = {},
): string[] {
  const text = requirements.trim();
  if (text.length <= maxChars) return text === '' ? [] : [text];

  const segments: string[][] = [];
  for (const line of text.split('\n')) {
    const last = segments.at(-1);
    if (last && !isHeadingLike(line)) last.push(line);
    else segments.push([line]);
  }

  const chunks: string[] = [];
  let buffer = '';
  for (const segment of segments.map((lines) => lines.join('\n'))) {
    if (buffer !== '' && buffer.length + segment.length + 1 > maxChars) {
      chunks.push(buffer);
      buffer = '';
    }
    if (segment.length > maxChars) chunks.push(...sizeSplit(segment, maxChars, overlap));
    else buffer = buffer === '' ? segment : `${buffer}\n${segment}`;
  }
  if (buffer !== '') chunks.push(buffer);
  if (chunks.length <= maxChunks) return chunks;
  return sizeSplit(text, Math.ceil(text.length / maxChunks) + 1 + overlap, overlap, maxChunks);
}

function sizeSplit(text: string, maxChars: number, overlap: number, maxPieces = Infinity): string[] {
  const pieces: string[] = [];
  for (let start = 0; ;) {
    let end = pieces.length + 1 >= maxPieces ? text.length : Math.min(start + maxChars, text.length);
    const blank = text.lastIndexOf(' ', end);
    if (end < text.length && blank - start > maxChars / 2) end = blank;
    // The cut may fall inside a character, and model vendors refuse half of one.
    const piece = text.slice(start, end).toWellFormed().trim();
    if (piece !== '') pieces.push(piece);
    if (end === text.length) return pieces;
    start = Math.max(end - overlap, start + 1);
  }
}
