import {
  clearHighlights,
  FIND_BAR_CLASS,
  highlightEditorMatches,
  highlightMatches,
} from './highlightMatches.ts';

type Match = HTMLElement | Range;

/** Which occurrence is shown, from 0, and how many there are. */
export interface FindPlace {
  current: number;
  count: number;
}

const CURRENT = 'find-current';
/** A page that is being written settles before it is searched again. */
const SETTLED_MS = 200;

/** Marks a text in the page, and again whenever the page changes, until `stop`. Nothing is marked for an empty one. */
export function searchPage(query: string, onPlace: (place: FindPlace) => void) {
  let matches: Match[] = [];
  let current = 0;
  let settling: ReturnType<typeof setTimeout> | undefined;

  const show = (scroll: boolean) => {
    showAsCurrent(matches[current], scroll);
    onPlace({ current, count: matches.length });
  };
  const observer = new MutationObserver((changes) => {
    if (changes.every(({ target }) => isInFindBar(target))) return;
    clearTimeout(settling);
    settling = setTimeout(() => {
      search();
      show(false);
    }, SETTLED_MS);
  });
  const search = () => {
    matches = findAll(query);
    current = Math.max(0, Math.min(current, matches.length - 1));
    // Its own marks are no change of the page.
    observer.takeRecords();
  };

  search();
  show(true);
  observer.observe(document.body, { childList: true, characterData: true, subtree: true });
  return {
    /** Goes on or back, from the end to the beginning and the other way round. */
    step(by: 1 | -1): void {
      if (matches.length === 0) return;
      current = (current + by + matches.length) % matches.length;
      show(true);
    },
    stop(): void {
      observer.disconnect();
      clearTimeout(settling);
      showAsCurrent(undefined, false);
      highlightEditorMatches('');
      clearHighlights();
    },
  };
}

const isInFindBar = (node: Node): boolean => {
  const element = node instanceof Element ? node : node.parentElement;
  return Boolean(element?.closest(`.${FIND_BAR_CLASS}`));
};

function findAll(query: string): Match[] {
  const marks = highlightMatches(query);
  const edited = highlightEditorMatches(query);
  return edited.length === 0 ? marks : [...marks, ...edited].toSorted(byPlace);
}

function rangeOf(match: Match): Range {
  if (match instanceof Range) return match;
  const range = new Range();
  range.selectNode(match);
  return range;
}

const byPlace = (a: Match, b: Match) => rangeOf(a).compareBoundaryPoints(Range.START_TO_START, rangeOf(b));

function showAsCurrent(match: Match | undefined, scroll: boolean): void {
  document.querySelector(`mark.${CURRENT}`)?.classList.remove(CURRENT);
  CSS.highlights.delete(CURRENT);
  if (!match) return;
  if (match instanceof Range) CSS.highlights.set(CURRENT, new Highlight(match));
  else match.classList.add(CURRENT);
  const element = match instanceof Range ? match.startContainer.parentElement : match;
  if (scroll) element?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
