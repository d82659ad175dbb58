/** A solicitation's text, cut into pieces that a citation can name. */

export const SEGMENT_KINDS = ['pdf_page', 'html_section', 'text_segment'] as const;
export const SOURCE_CHARS = 90_000;
const SEGMENT_CHARS = 5000;

export interface Segment {
  kind: (typeof SEGMENT_KINDS)[number];
  value: string;
  text: string;
}

export interface SolicitationSource {
  url: string;
  segments: Segment[];
  /** The segments, each under its marker. */
  content: string;
  complete: boolean;
  /** Before any cut. */
  totalCharacters: number;
}

export const MARKER = `\\[(${SEGMENT_KINDS.join('|')}):([^\\]\\n]+)\\]`;

export const markerOf = ({ kind, value }: Pick<Segment, 'kind' | 'value'>): string => `[${kind}:${value}]`;

const contentOf = (segments: readonly Segment[]): string =>
  segments.map((segment) => `${markerOf(segment)}\n${segment.text}`).join('\n\n');

export const sourceOf = (url: string, segments: Segment[], totalCharacters: number, complete: boolean) => ({
  url,
  segments,
  content: contentOf(segments),
  complete,
  totalCharacters,
});

export const cut = (text: string, prefix = ''): Segment[] =>
  Array.from({ length: Math.ceil(text.length / SEGMENT_CHARS) }, (_, index) => ({
    kind: 'text_segment',
    value: `${prefix}${index + 1}`,
    text: text.slice(index * SEGMENT_CHARS, (index + 1) * SEGMENT_CHARS),
  }));

/** None unless the text begins with a marker. */
export function markedSegments(text: string): Segment[] {
  const markers = [...text.matchAll(new RegExp(`^${MARKER}[ \\t]*$`, 'gm'))];
  if (markers[0]?.index !== 0) return [];
  return markers.map(({ 0: line, 1: kind, 2: value = '', index }, place) => ({
    kind: kind as Segment['kind'],
    value,
    text: text.slice(index + line.length, markers[place + 1]?.index).trim(),
  }));
}

export const sourceOfText = (url: string, text: string, maxChars = SOURCE_CHARS): SolicitationSource =>
  sourceOf(url, cut(text.slice(0, maxChars)), text.length, text.length <= maxChars);

/** Without blanks and marks, since a page's line breaks and a segment's end fall anywhere. */
export const lettersOf = (text: string): string => text.toLowerCase().replaceAll(/[^\p{L}\p{N}]+/gu, '');
