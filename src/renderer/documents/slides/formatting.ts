/*
 * Gives one set of formatting controls for whatever is selected, so that a caller need not know
 * whether text is being typed. With an open text, the setters run editor commands on it. Without
 * one, they change the selected elements through the deck store.
 */
import { applyTextFormat } from '#shared/slides/index.ts';
import { changeElements, changeSelected, paragraphsOf } from './commands.ts';
import { selectedElements, type DeckState, type DeckStore } from './deckStore.ts';
import type { OpenText } from './TextBoxEditor.tsx';
import { formatParagraphs, formatRuns, type ParagraphFormat, type RunFormat } from './textModel.ts';

export interface Formatting {
  hasText: boolean;
  current: RunFormat & ParagraphFormat;
  setRuns: (format: RunFormat) => void;
  setParagraphs: (format: ParagraphFormat) => void;
}

/** Formats what is marked in the text being typed, else the selected boxes as a whole. */
export function formattingOf(store: DeckStore, state: DeckState, text: OpenText | null): Formatting {
  if (text) {
    return {
      hasText: true,
      current: text.format,
      setRuns: (format) => text.run(formatRuns(format)),
      setParagraphs: (format) => text.run(formatParagraphs((before) => ({ ...before, ...format }))),
    };
  }
  // The first paragraph found and its first run stand for the whole selection, so mixed boxes show
  // how the first one begins. Without a paragraph, `current` is an empty object.
  const [first] = selectedElements(state).flatMap(paragraphsOf);
  return {
    hasText: first !== undefined,
    current: { ...first, ...first?.runs[0] },
    setRuns: (format) =>
      changeSelected(store, (deck, slideId, { id }) => applyTextFormat(deck, slideId, id, format)),
    setParagraphs: (format) =>
      changeElements(store, (element) => {
        // Spreading `format` last keeps the runs and every paragraph setting that it does not
        // name.
        const paragraphs = paragraphsOf(element).map((paragraph) => ({ ...paragraph, ...format }));
        return element.content.kind === 'text'
          ? { ...element, content: { kind: 'text', paragraphs } }
          : element;
      }),
  };
}
