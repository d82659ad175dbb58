import { findOccurrences } from './findOccurrences.ts';
import { pageTexts } from './pageTexts.ts';

const HIGHLIGHT = 'find-highlight';

/**
 * Highlights occurrences in texts that are being edited, and returns them in their order. No element is put
 * there: an editor takes every element in its text for the owner's own change.
 */
export function highlightEditorMatches(query: string): Range[] {
  const ranges = pageTexts({ editable: true }).flatMap((text) =>
    findOccurrences(text.data, query).map(({ start, end }) => {
      const range = new Range();
      range.setStart(text, start);
      range.setEnd(text, end);
      return range;
    }),
  );
  if (ranges.length > 0) CSS.highlights.set(HIGHLIGHT, new Highlight(...ranges));
  else CSS.highlights.delete(HIGHLIGHT);
  return ranges;
}
