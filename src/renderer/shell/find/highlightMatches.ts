import { findOccurrences } from './findOccurrences.ts';
import { pageTexts } from './pageTexts.ts';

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
