const MARK_CLASS = 'find-highlight';

/**
 * A text with marks in it. The node that the page's own code knows stays where it is, with what stands before
 * the first mark, so that the code can go on changing and removing it.
 */
interface SplitText {
  node: Text;
  whole: string;
  beginning: string;
  added: ChildNode[];
}

let splitTexts: SplitText[] = [];

/** Marks every occurrence in the page, whatever its case, and returns the marks in their order. */
export function highlightMatches(query: string): HTMLElement[] {
  clearHighlights();
  return pageTexts({ editable: false }).flatMap((node) => markOccurrences(node, query));
}

/** Gives the page its texts back as they were. */
export function clearHighlights(): void {
  for (const { node, whole, beginning, added } of splitTexts) {
    for (const piece of added) piece.remove();
    // Otherwise the page has written something else meanwhile.
    if (node.data === beginning) node.data = whole;
  }
  splitTexts = [];
  for (const mark of document.querySelectorAll(`mark.${MARK_CLASS}`)) {
    // Left over from a copy that the page has made of a marked text.
    const parent = mark.parentNode;
    mark.replaceWith(mark.textContent);
    parent?.normalize();
  }
}

function markOccurrences(node: Text, query: string): HTMLElement[] {
  const whole = node.data;
  const occurrences = findOccurrences(whole, query);
  const [first] = occurrences;
  if (!first) return [];
  const added: ChildNode[] = [];
  const marks = occurrences.map(({ start, end }, i) => {
    const mark = document.createElement('mark');
    mark.className = MARK_CLASS;
    mark.textContent = whole.slice(start, end);
    added.push(mark);
    const between = whole.slice(end, occurrences[i + 1]?.start);
    if (between) added.push(document.createTextNode(between));
    return mark;
  });
  const beginning = whole.slice(0, first.start);
  node.after(...added);
  node.data = beginning;
  splitTexts.push({ node, whole, beginning, added });
  return marks;
}

interface Occurrence {
  start: number;
  end: number;
}

/** Where a text holds the query in any case, from left to right; occurrences do not overlap. */
function findOccurrences(text: string, query: string): Occurrence[] {
  const sought = query.toLowerCase();
  if (!sought) return [];
  const { lowered, offsets } = lower(text);
  const found: Occurrence[] = [];
  for (let at = lowered.indexOf(sought); at >= 0; at = lowered.indexOf(sought, at + sought.length)) {
    const last = at + sought.length - 1;
    found.push(
      offsets
        ? { start: offsets[at]?.start ?? 0, end: offsets[last]?.end ?? text.length }
        : { start: at, end: last + 1 },
    );
  }
  return found;
}

/** Some letters grow when they are lower-cased; `offsets` then tells where each character came from. */
function lower(text: string): { lowered: string; offsets?: Occurrence[] } {
  const lowered = text.toLowerCase();
  if (lowered.length === text.length) return { lowered };
  const offsets: Occurrence[] = [];
  let start = 0;
  let joined = '';
  for (const letter of text) {
    const small = letter.toLowerCase();
    const end = start + letter.length;
    for (let i = 0; i < small.length; i++) offsets.push({ start, end });
    joined += small;
    start = end;
  }
  return { lowered: joined, offsets };
}

/** The find bar itself, which holds what is searched for. */
export const FIND_BAR_CLASS = 'find-bar-container';

/** Parents whose text is not shown as text, or would be lost if elements stood in it. */
const NOT_TEXT = `.${FIND_BAR_CLASS} *, .${FIND_BAR_CLASS}, script, style, textarea, select *, svg *`;

/** The texts of the page in their order, hidden ones as well. */
function pageTexts({ editable }: { editable: boolean }): Text[] {
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    const parent = text.parentElement;
    if (!parent || parent.matches(NOT_TEXT)) continue;
    if (parent instanceof HTMLElement && parent.isContentEditable === editable) texts.push(text);
  }
  return texts;
}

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
