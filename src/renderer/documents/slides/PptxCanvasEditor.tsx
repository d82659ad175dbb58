/*
 * Edits a deck that the page holds as text. The text is parsed once into a store, and the toolbar,
 * slide list, canvas and notes all work on that store. Each change goes back to the page as new
 * text, and text arriving from the page is compared with the last known one, so that an echo of an
 * edit does not replace the deck being edited. The outer component owns this exchange, the inner
 * one the layout, the focus and the open text box.
 */
import { Presentation as DeckIcon } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import {
  baseSlideCss,
  PresentationSchema,
  readSlideContentForEditing,
  type Presentation,
} from '#shared/slides/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { useDeckClipboard } from './clipboard.ts';
import { addSlide, changeSlide } from './commands.ts';
import { createDeckStore, currentSlide, type DeckStore } from './deckStore.ts';
import { onCanvasKey, onEditorKey } from './keys.ts';
import { SlideCanvas } from './SlideCanvas.tsx';
import { SlideList } from './SlideList.tsx';
import { SlideToolbar } from './SlideToolbar.tsx';
import type { OpenText } from './TextBoxEditor.tsx';
import { formattingOf } from './textModel.ts';
import { usePictures } from './usePictures.ts';
import './slides.css';

export interface SlideEditorProps {
  /**
   * Without an id the toolbar offers no pictures.
   */
  artifactId?: string;
  content: string;
  isEditable?: boolean;
  /** False where nothing can ever be changed. */
  hasToolbar?: boolean;
  /**
   * Receives the text of the whole deck, not a difference.
   */
  onChange: (content: string) => void;
}

/** Between the text that the page holds and the deck that is edited. It never reads back its own text. */
function openDeck(content: string) {
  // Null tells the component that the text cannot be read, and it then shows a message in place of
  // the editor.
  const first = readSlideContentForEditing(content)?.presentation;
  if (!first) return null;
  // Pairs a deck object with the exact text it came from. The pair works by identity: undoing has
  // to bring back this very object for its text to be used.
  let given = { deck: first, text: content };
  // The last text reported or taken in, by which an echo is recognised.
  let latest = content;
  let onChange: SlideEditorProps['onChange'] | undefined;
  const store = createDeckStore(first, (deck) => {
    // Undone to the start, it is the text that was given and not another spelling of it.
    latest = deck === given.deck ? given.text : JSON.stringify(deck);
    onChange?.(latest);
  });
  // Passing both decks through the schema brings them to one form before their texts are compared.
  const spelling = (deck: Presentation) => JSON.stringify(PresentationSchema.safeParse(deck).data);
  return {
    store,
    // The `void` matters: the caller returns this result from an effect, and React would call a
    // returned listener as the effect's clean-up.
    reportTo: (listener: SlideEditorProps['onChange']) => void (onChange = listener),
    // Ignores the editor's own echo and any text that cannot be read; in both cases the deck on
    // screen stays.
    takeIn(text: string) {
      const deck = text !== latest && readSlideContentForEditing(text)?.presentation;
      if (!deck) return;
      latest = text;
      // A save may hand the same deck back in another order of its keys.
      if (spelling(deck) !== spelling(store.getState().deck)) store.replaceDeck(deck);
      // Set after a possible replacement, so the pair names the deck the store really holds. If
      // only the spelling differed, the old deck object stays and is now paired with the new text.
      given = { deck: store.getState().deck, text };
    },
  };
}

export function PptxCanvasEditor({
  artifactId,
  content,
  isEditable = true,
  hasToolbar = true,
  onChange,
}: SlideEditorProps) {
  // The function form parses the text once, for the first render, and not again on each later one.
  const [opened, setOpened] = useState(() => openDeck(content));
  // Text that could not be read at first is tried again on every render, so the editor appears as
  // soon as the page supplies a readable deck. Once a deck is open this is skipped, and new text
  // goes through `takeIn`.
  const mended = opened ? null : openDeck(content);
  if (mended) setOpened(mended);
  useLayoutEffect(() => opened?.reportTo(onChange), [opened, onChange]);
  // On the first run the content equals the latest text, so nothing happens.
  useLayoutEffect(() => opened?.takeIn(content), [opened, content]);
  // An open text box is closed whenever the right to edit changes, so that none stays open in a
  // deck that has become read-only.
  useLayoutEffect(() => opened?.store.setState({ isEditable, editingId: null }), [opened, isEditable]);

  if (opened) return <PptxCanvasEditorInner store={opened.store} {...{ artifactId, hasToolbar }} />;
  return (
    <p className="m-auto max-w-md p-8 text-center text-ui text-ink-2">
      Could not parse this presentation. It may have been saved with an unsupported slide schema version.
    </p>
  );
}

/**
 * Without slides there is no canvas, and the editor's root takes the focus instead. Its tabIndex
 * of -1 makes that possible.
 */
const focusSlide = (editor: HTMLElement | null) =>
  (editor?.querySelector<HTMLElement>('[data-canvas]') ?? editor)?.focus();

interface OpenDeckProps {
  store: DeckStore;
  artifactId: string | undefined;
  hasToolbar: boolean;
}

/**
 * `text` is the open text box as the canvas reports it, or null. The toolbar's formatting is
 * derived from it together with the store, and when the toolbar is done the focus returns to that
 * box, or else to the canvas.
 */
function PptxCanvasEditorInner({ store, artifactId, hasToolbar }: OpenDeckProps) {
  const state = useStore(store);
  const slide = currentSlide(state);
  const root = useRef<HTMLDivElement>(null);
  const [text, setText] = useState<OpenText | null>(null);
  const formatting = formattingOf(store, state, text);
  const pictures = usePictures(store, artifactId);
  useDeckClipboard(store, root, pictures);

  // What held the focus may go with a change: a closed text box, the last slide. The keys must still arrive.
  const hadFocus = useRef(false);
  // The store calls this before React has removed anything from the page, which is the last moment
  // to see whether the focus was inside the editor.
  useEffect(
    () => store.subscribe(() => (hadFocus.current = root.current?.matches(':focus-within') ?? false)),
    [store],
  );
  // Has no dependencies and so runs after every render. The browser moves the focus to the body
  // when the focused element is removed; only then is it fetched back, and a focus the user has
  // moved elsewhere is left alone. Clearing the flag keeps a later, unrelated render from taking
  // the focus.
  useLayoutEffect(() => {
    if (hadFocus.current && document.activeElement === document.body) focusSlide(root.current);
    hadFocus.current = false;
  });

  return (
    <div
      ref={root}
      tabIndex={-1}
      className="flex min-h-0 flex-1 flex-col outline-none"
      onKeyDown={(event) => onEditorKey(store, event)}
      onDragOver={(event) => event.dataTransfer.types.includes('Files') && event.preventDefault()}
      onDrop={(event) => {
        const files = [...event.dataTransfer.files].filter(({ type }) => type.startsWith('image/'));
        // A drop without any picture is left unhandled, so handlers further out still receive it.
        if (files.length === 0) return;
        event.preventDefault();
        // Keeps a drop handler around the editor from taking the same files a second time.
        event.stopPropagation();
        pictures.addFiles(files);
      }}
    >
      <style>{baseSlideCss()}</style>
      {hasToolbar && (
        <SlideToolbar
          {...{ store, formatting }}
          onPictures={artifactId ? pictures.addFiles : undefined}
          onDone={() => (text ? text.focus() : focusSlide(root.current))}
        />
      )}
      {slide ? (
        <div className="flex min-h-0 flex-1">
          <SlideList store={store} />
          <div className="flex min-w-0 flex-1 flex-col">
            <SlideCanvas
              {...{ store, slide }}
              onOpenText={setText}
              onKeyDown={(event) => onCanvasKey(store, formatting, event)}
            />
            <textarea
              aria-label="Speaker notes"
              placeholder="Speaker notes"
              readOnly={!state.isEditable}
              value={slide.notes ?? ''}
              className="field-sizing-content max-h-40 min-h-16 shrink-0 resize-none border-t border-line px-4 py-2.5 text-ui -outline-offset-2 placeholder:text-ink-3"
              onFocus={() => store.select([])}
              onChange={({ target }) =>
                changeSlide(store, () => ({ notes: target.value || undefined }), `notes ${slide.id}`)
              }
            />
          </div>
        </div>
      ) : (
        <EmptyState
          icon={DeckIcon}
          title="No slides yet"
          text="Add the first slide, or ask an agent in the chat to write the deck."
          action={
            <Button disabled={!state.isEditable} onClick={() => addSlide(store)}>
              Add a slide
            </Button>
          }
          className="m-auto"
        />
      )}
    </div>
  );
}
