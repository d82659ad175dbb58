/** What the toolbar, the keys and the clipboard do to a deck. */
import {
  addElement,
  addSlideAfter,
  createElement,
  deleteSlide,
  duplicateSlide,
  findSlideIndex,
  generateSlideId,
  type Presentation,
  removeElement,
  reorderSlide,
  replaceSlide,
  type Slide,
  type SlideElement,
  type SlideLayout,
  type SlideParagraph,
} from '#shared/slides/index.ts';
import { currentSlide, selectedElements, type DeckStore } from './deckStore.ts';

/** A copy lies this far from what it would hide. */
const COPY_OFFSET = 16;

type ElementEdit = (deck: Presentation, slideId: string, element: SlideElement) => Presentation;

/**
 * Each edit receives the deck that the one before it returned, and the store gets a single change
 * at the end. The elements passed in are those from before the first edit.
 */
export function changeSelected(store: DeckStore, edit: ElementEdit, series?: string): void {
  const state = store.getState();
  const edited = selectedElements(state).reduce(
    (deck, element) => edit(deck, state.slideId ?? '', element),
    state.deck,
  );
  store.change(edited, { series });
}

/**
 * The returned fields replace those of the slide as a whole; the others stay. Without a current
 * slide nothing happens.
 */
export function changeSlide(
  store: DeckStore,
  fields: (slide: Slide) => Partial<Slide>,
  series?: string,
): void {
  const state = store.getState();
  const slide = currentSlide(state);
  if (slide) store.change(replaceSlide(state.deck, slide.id, { ...slide, ...fields(slide) }), { series });
}

/**
 * Touches only the selected elements of the current slide and keeps the order of all. For edits
 * that need no more than the element itself; `changeSelected` is for those that work on the deck.
 */
export const changeElements = (
  store: DeckStore,
  edit: (element: SlideElement) => SlideElement,
  series?: string,
): void =>
  changeSlide(
    store,
    ({ elements }) => ({
      elements: elements.map((one) => (store.getState().selectedIds.includes(one.id) ? edit(one) : one)),
    }),
    series,
  );

export const paragraphsOf = (element: SlideElement | undefined): SlideParagraph[] =>
  element?.content.kind === 'text' ? element.content.paragraphs : [];

/**
 * Paragraphs are joined by line feeds. A shape, a picture or a missing element gives an empty
 * text.
 */
export const textOf = (element: SlideElement | undefined): string =>
  paragraphsOf(element)
    .map(({ runs }) => runs.map(({ text }) => text).join(''))
    .join('\n');

export const deleteSelected = (store: DeckStore): void =>
  changeSelected(store, (deck, slideId, { id }) => removeElement(deck, slideId, id));

/** Adds copies of them, selected. */
export function insertElements(store: DeckStore, elements: SlideElement[]): void {
  const state = store.getState();
  const slide = currentSlide(state);
  if (!slide) return;
  let offset = 0;
  const hides = ({ rect: { x, y } }: SlideElement) =>
    slide.elements.some(({ rect }) => rect.x === x + offset && rect.y === y + offset);
  // One offset serves all copies, so their arrangement is kept. It grows until no copy has the
  // same corner as an element on the slide: with boxes at 100, 100 and 116, 116, a copy of the
  // first lands at 132, 132.
  while (elements.some(hides)) offset += COPY_OFFSET;
  const copies = elements.map(({ rect, ...element }) => ({
    ...element,
    id: generateSlideId(),
    rect: { ...rect, x: rect.x + offset, y: rect.y + offset },
  }));
  const deck = copies.reduce((soFar, copy) => addElement(soFar, slide.id, copy), state.deck);
  store.change(deck, { selectedIds: copies.map(({ id }) => id) });
}

export const arrange = (store: DeckStore, to: 'front' | 'back'): void =>
  changeSlide(store, ({ elements }) => {
    // `includes` compares by identity, so both lists have to come from the same state. Later
    // elements lie in front.
    const moved = selectedElements(store.getState());
    const others = elements.filter((element) => !moved.includes(element));
    return { elements: to === 'front' ? [...others, ...moved] : [...moved, ...others] };
  });

/** Puts it after the current one, with ids of its own. */
export function insertSlide(store: DeckStore, slide: Omit<Slide, 'id'>): void {
  const { deck, slideId } = store.getState();
  const id = generateSlideId();
  // New ids let the same slide be pasted repeatedly without two elements sharing one.
  const elements = slide.elements.map((element) => ({ ...element, id: generateSlideId() }));
  // A blank slide is first put in place under the new id, then replaced by the full one, in a
  // single change to the store.
  const withBlank = addSlideAfter(deck, slideId, () => id);
  store.change(replaceSlide(withBlank, id, { ...slide, id, elements }), { slideId: id });
}

/** With an empty box for each text that the layout has a place for. */
export function addSlide(store: DeckStore, chosen?: SlideLayout): void {
  const { deck } = store.getState();
  // Used only when no layout was chosen. If the deck lacks it too, the slide has no elements and
  // is marked 'blank'.
  const usual = deck.slides.length === 0 ? 'title-slide' : 'title-content';
  const layout = chosen ?? deck.layouts.find(({ id }) => id === usual);
  const elements = (layout?.placeholders ?? []).flatMap(({ role, rect, defaultFontSize }): SlideElement[] => {
    if (role === 'decoration')
      return [{ ...createElement(deck, { role, content: { kind: 'shape', shape: 'rect' } }), rect }];
    // Placeholders with other roles are left out.
    if (role !== 'title' && role !== 'subtitle' && role !== 'body') return [];
    const element = createElement(deck, { role });
    // Takes over the paragraphs of a newly created box. The layout's font size wins over the run's
    // own where it has one, and only body text gets bullets.
    const paragraphs = paragraphsOf(element).map(({ runs }): SlideParagraph => ({
      runs: runs.map((run) => ({ ...run, fontSize: defaultFontSize ?? run.fontSize })),
      ...(role === 'body' && { bullet: 'disc' }),
    }));
    return [{ ...element, rect, content: { kind: 'text', paragraphs } }];
  });
  insertSlide(store, { layout: layout?.id ?? 'blank', elements });
}

export function duplicateCurrentSlide(store: DeckStore): void {
  const { deck, slideId = '' } = store.getState();
  const next = duplicateSlide(deck, slideId);
  // The copy follows its original, so its index in the new deck is the original's index in the old
  // one plus 1.
  store.change(next, { slideId: next.slides[findSlideIndex(deck, slideId) + 1]?.id });
}

export function deleteCurrentSlide(store: DeckStore): void {
  const { deck, slideId = '' } = store.getState();
  store.change(deleteSlide(deck, slideId));
}

export function moveCurrentSlide(store: DeckStore, by: number): void {
  const { deck, slideId = '' } = store.getState();
  // `by` is a step, while `reorderSlide` is given the resulting index: from 3, a step of -1 asks
  // for 2.
  store.change(reorderSlide(deck, slideId, findSlideIndex(deck, slideId) + by));
}

export function stepThroughSlides(store: DeckStore, by: number): void {
  const { deck, slideId } = store.getState();
  // Stops at both ends: in a deck of 5, a step of 1 from index 4 gives 5, cut back to 4. An empty
  // deck gives 0, where there is no slide to show.
  const index = Math.max(0, Math.min(deck.slides.length - 1, findSlideIndex(deck, slideId) + by));
  store.showSlide(deck.slides[index]?.id);
}
