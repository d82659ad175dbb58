/*
 * Connects the browser's copy, cut and paste events to the deck. The focus decides what is copied:
 * the whole slide in the list, the selected elements elsewhere. Each copy also carries plain text
 * for other programs. Pasting tries a slide first, then elements, then text, then files, and
 * pictures in pasted elements pass through `adopt` before they are inserted.
 */
import { useEffect, useEffectEvent, type RefObject } from 'react';
import {
  addElement,
  createElement,
  readSlideContentForEditing,
  setTextPlaintext,
  type SlideElement,
} from '#shared/slides/index.ts';
import { deleteCurrentSlide, deleteSelected, insertElements, insertSlide, textOf } from './commands.ts';
import { currentSlide, selectedElements, type DeckStore } from './deckStore.ts';
import type { Pictures } from './usePictures.ts';

/** Both travel as a deck of one slide, so that what comes back is checked like any deck. */
const SLIDE = 'application/x-tavrin-slide+json';
const ELEMENTS = 'application/x-tavrin-elements+json';
/** Of a pasted text, for a box that is tall enough. */
const LINE = { chars: 38, height: 31 };

function copy(store: DeckStore, data: DataTransfer, isCut: boolean, isInList: boolean) {
  const state = store.getState();
  const slide = currentSlide(state);
  const elements = isInList ? slide?.elements : selectedElements(state);
  if (!slide || !elements || (!isInList && elements.length === 0)) return;
  data.setData(
    isInList ? SLIDE : ELEMENTS,
    JSON.stringify({ ...state.deck, slides: [{ ...slide, elements }] }),
  );
  data.setData('text/plain', elements.map(textOf).filter(Boolean).join('\n'));
  // Deletes only after the data has been handed over.
  if (isCut) (isInList ? deleteCurrentSlide : deleteSelected)(store);
}

function pasteText(store: DeckStore, text: string) {
  const { deck, slideId = '' } = store.getState();
  const box = createElement(deck);
  // Estimates wrapped lines, an empty one counting as one: 80 characters and an empty line make 3
  // + 1 = 4. The height is then 4 * 31 + 15.5 = 139.5, centered on the slide and never more than
  // its height.
  const lines = text
    .split('\n')
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / LINE.chars)), 0);
  const h = Math.min(deck.height, lines * LINE.height + LINE.height / 2);
  const placed: SlideElement = { ...box, rect: { ...box.rect, y: (deck.height - h) / 2, h } };
  store.change(setTextPlaintext(addElement(deck, slideId, placed), slideId, box.id, text), {
    selectedIds: [box.id],
  });
}

/** For slides and what lies on them. A text that is being typed has the clipboard to itself. */
export function useDeckClipboard(
  store: DeckStore,
  editor: RefObject<HTMLElement | null>,
  pictures: Pictures,
) {
  const onClipboard = useEffectEvent((event: ClipboardEvent) => {
    const { clipboardData: data, type } = event;
    const focused = document.activeElement;
    // Leaves the event to the browser when the focus lies outside the editor or in something that
    // can be typed in.
    if (!data || !focused || !editor.current?.contains(focused) || focused.matches(':read-write')) return;
    event.preventDefault();
    if (type !== 'paste') return copy(store, data, type === 'cut', focused.role === 'listbox');

    const [slide, part] = [SLIDE, ELEMENTS].map(
      (kind) => readSlideContentForEditing(data.getData(kind))?.presentation.slides[0],
    );
    const text = data.getData('text/plain').trim();
    if (slide) pictures.adopt(slide.elements, (elements) => insertSlide(store, { ...slide, elements }));
    else if (part) pictures.adopt(part.elements, (elements) => insertElements(store, elements));
    // Office programs put a picture of the text beside the text.
    else if (text && (data.files.length === 0 || data.types.includes('text/html'))) pasteText(store, text);
    else pictures.addFiles([...data.files]);
  });
  useEffect(() => {
    // One abort removes all three listeners. They are added once, yet the effect event still sees
    // the latest props.
    const closed = new AbortController();
    for (const type of ['copy', 'cut', 'paste'] as const) {
      document.addEventListener(type, (event) => onClipboard(event), { signal: closed.signal });
    }
    return () => closed.abort();
  }, []);
}
