import { createStore } from 'zustand';
import { findSlideIndex, type Presentation, type Slide, type SlideElement } from '#shared/slides/index.ts';

const UNDO_STEPS = 200;
/** Keys that follow each other more closely than this are undone together. */
const PAUSE_MS = 1000;

interface Place {
  slideId: string | undefined;
  selectedIds: string[];
}

/** Undoing a step also returns to where it was made. */
interface Step extends Place {
  deck: Presentation;
}

interface ChangeOptions extends Partial<Place> {
  /** Changes of one series, such as the keys typed into one box, make one step. */
  series?: string;
  editingId?: string;
}

export interface DeckState extends Step {
  /** The text box that holds the caret. */
  editingId: string | null;
  isEditable: boolean;
  past: Step[];
  future: Step[];
}

export const currentSlide = ({ deck, slideId }: Step): Slide | undefined =>
  deck.slides.find(({ id }) => id === slideId);

export const selectedElements = (state: Step): SlideElement[] =>
  currentSlide(state)?.elements.filter(({ id }) => state.selectedIds.includes(id)) ?? [];

export type DeckStore = ReturnType<typeof createDeckStore>;

/** A deck being edited. Every change is reported at once, so nothing waits here for a save to miss it. */
export function createDeckStore(first: Presentation, report: (deck: Presentation) => void) {
  const store = createStore<DeckState>(() => ({
    deck: first,
    slideId: first.slides[0]?.id,
    selectedIds: [],
    editingId: null,
    isEditable: true,
    past: [],
    future: [],
  }));
  let last: { series: string | undefined; at: number } | undefined;

  const snapshot = (): Step => {
    const { deck, slideId, selectedIds } = store.getState();
    return { deck, slideId, selectedIds };
  };

  /** Lets go of whatever is no longer there. A slide that is gone gives way to the one in its place. */
  const set = (fields: Partial<DeckState>) => {
    const before = store.getState();
    const next = { ...before, ...fields };
    const { slides } = next.deck;
    const slide = currentSlide(next) ?? slides[findSlideIndex(before.deck, before.slideId)] ?? slides.at(-1);
    const selectedIds = next.selectedIds.filter((id) => slide?.elements.some((element) => element.id === id));
    const isEditing = selectedIds.length === 1 && selectedIds[0] === next.editingId;
    store.setState({
      ...next,
      slideId: slide?.id,
      selectedIds,
      editingId: isEditing ? next.editingId : null,
    });
  };

  const change = (deck: Presentation, { series, ...place }: ChangeOptions = {}) => {
    const { deck: before, past, isEditable } = store.getState();
    if (deck === before || !isEditable) return;
    const goesOn = series !== undefined && series === last?.series && Date.now() - last.at < PAUSE_MS;
    last = { series, at: Date.now() };
    set({ deck, past: goesOn ? past : [...past, snapshot()].slice(-UNDO_STEPS), future: [], ...place });
    report(deck);
  };

  const travel = (from: 'past' | 'future', to: 'past' | 'future') => {
    const state = store.getState();
    const step = state[from].at(-1);
    if (!step || !state.isEditable) return;
    last = undefined;
    // The way back leads to the slide that this step changes, wherever the owner has looked since.
    const back = { ...(findSlideIndex(state.deck, step.slideId) === -1 ? state : step), deck: state.deck };
    const { deck, slideId, selectedIds } = back;
    set({ ...step, [from]: state[from].slice(0, -1), [to]: [...state[to], { deck, slideId, selectedIds }] });
    report(step.deck);
  };

  return {
    ...store,
    change,
    undo: () => travel('past', 'future'),
    redo: () => travel('future', 'past'),
    select: (selectedIds: string[]) => set({ selectedIds, editingId: null }),
    showSlide: (slideId: string | undefined) => slideId && set({ slideId, selectedIds: [] }),
    editText: (id: string) => store.getState().isEditable && set({ selectedIds: [id], editingId: id }),
    /** Somebody else's deck. Undo must not bring back what was before it; a caret stays for the next key. */
    replaceDeck(deck: Presentation) {
      const { editingId } = store.getState();
      last = undefined;
      set({ deck, past: [], future: [], selectedIds: editingId ? [editingId] : [] });
    },
  };
}
