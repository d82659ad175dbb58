/*
 * Opens a ProseMirror editor inside a text element and keeps it and the deck in step both ways. A
 * typed change is applied to the view, turned into paragraphs and written to the store, after
 * which the toolbar is told the new format. Paragraphs that arrive from elsewhere replace the
 * document instead. `shown` holds the paragraphs both sides last agreed on, compared by identity,
 * and so tells the two directions apart.
 */
import { baseKeymap, selectAll } from 'prosemirror-commands';
import { keymap } from 'prosemirror-keymap';
import { EditorState, TextSelection, type Command } from 'prosemirror-state';
import { EditorView } from 'prosemirror-view';
import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import { type SlideElement, type SlideParagraph, textboxClass } from '#shared/slides/index.ts';
import { changeElements, paragraphsOf } from './commands.ts';
import type { DeckStore } from './deckStore.ts';
import type { Point } from './geometry.ts';
import {
  formatAt,
  formatParagraphs,
  indentBy,
  insertLineBreak,
  insertLines,
  slideLook,
  toParagraphs,
  toTextDocument,
  type ParagraphFormat,
  type RunFormat,
} from './textModel.ts';

/** The text that is being typed, for the toolbar and the keys. */
export interface OpenText {
  format: RunFormat & ParagraphFormat;
  run: (command: Command) => void;
  focus: () => void;
}

interface TextBoxEditorProps {
  store: DeckStore;
  element: SlideElement;
  /** Where on the screen the caret starts; else at the end. */
  takeCaretPoint: () => Point | undefined;
  onOpenText: (text: OpenText | null) => void;
}

const keys: Record<string, Command> = {
  Enter: insertLines(['', '']),
  'Shift-Enter': insertLineBreak,
  Tab: indentBy(1),
  'Shift-Tab': indentBy(-1),
  Backspace(state, dispatch) {
    // At the start of a bulleted paragraph the first press removes only the bullet. Otherwise this
    // returns false and the base keymap, which has to come later in the plugins, deletes as usual.
    const { bullet = 'none' } = formatAt(state);
    const isAtMarker = state.selection.empty && state.selection.$from.parentOffset === 0 && bullet !== 'none';
    return isAtMarker && formatParagraphs((format) => ({ ...format, bullet: 'none' }))(state, dispatch);
  },
  // Typing over a selection of the whole document would replace the paragraph too, and its format with it.
  'Mod-a': (state, dispatch) =>
    selectAll(state, (tr) =>
      dispatch?.(tr.setSelection(TextSelection.create(tr.doc, 1, tr.doc.content.size - 1))),
    ),
};

/** Types in place. Every key goes into the deck at once; undoing is the deck's. */
export function TextBoxEditor({ store, element, takeCaretPoint, onOpenText }: TextBoxEditorProps) {
  const box = useRef<HTMLDivElement>(null);
  const editor = useRef<{ view: EditorView; shown: SlideParagraph[] }>(undefined);
  const paragraphs = paragraphsOf(element);

  const open = useEffectEvent((mount: HTMLElement) => {
    const doc = toTextDocument(paragraphs);
    const plugins = [keymap(keys), keymap(baseKeymap), slideLook()];
    const view: EditorView = new EditorView(
      { mount },
      {
        state: EditorState.create({ doc, plugins, selection: TextSelection.atEnd(doc) }),
        attributes: {
          class: `slide-text ${textboxClass(element)}`,
          role: 'textbox',
          'aria-multiline': 'true',
          'aria-label': 'Text on the slide',
        },
        handleScrollToSelection: () => true,
        handleDrop: () => true,
        handlePaste(_view, { clipboardData }) {
          const text = clipboardData?.getData('text/plain');
          // Only plain text is taken, one paragraph for each line: 'a\r\nb' gives 'a' and 'b'.
          if (text) run(insertLines(text.split(/\r\n?|\n/)));
          return true;
        },
        // One line feed between paragraphs, where ProseMirror would put two, so that pasting the
        // text back gives the same number of paragraphs.
        clipboardTextSerializer: ({ content }) => content.textBetween(0, content.size, '\n'),
        dispatchTransaction(transaction) {
          view.updateState(view.state.apply(transaction));
          // A change that came from the deck must not be written back, or an undo would itself
          // become a new edit.
          if (transaction.docChanged && !transaction.getMeta('isFromDeck')) write();
          tell();
        },
      },
    );
    const opened = { view, shown: paragraphs };
    const run = (command: Command) => command(view.state, view.dispatch);
    const tell = () => onOpenText({ format: formatAt(view.state), run, focus: () => view.focus() });
    const write = () => {
      // Set before the store changes, so that the effect below recognizes these paragraphs as its
      // own and leaves the caret alone.
      opened.shown = toParagraphs(view.state.doc);
      // The box grows with its text, of which the exports would cut the rest off.
      const overflow = Math.max(0, mount.scrollHeight - mount.clientHeight);
      const { height } = store.getState().deck;
      // Grows but never shrinks, and stops at the slide's lower edge: with h 100, overflow 30, y
      // 600 and a deck 720 high, h becomes 120.
      const edit = ({ rect, ...rest }: SlideElement): SlideElement => ({
        ...rest,
        rect: { ...rect, h: Math.max(rect.h, Math.min(rect.h + overflow, height - rect.y)) },
        content: { kind: 'text', paragraphs: opened.shown },
      });
      // This edits whatever is selected, so the box has to be the one selected element while it is
      // open.
      changeElements(store, edit, `text ${element.id}`);
    };

    const point = takeCaretPoint();
    const at = point && view.posAtCoords({ left: point.x, top: point.y })?.pos;
    if (at !== undefined) view.dispatch(view.state.tr.setSelection(TextSelection.near(doc.resolve(at))));
    view.focus();
    tell();
    editor.current = opened;
    return () => {
      view.destroy();
      onOpenText(null);
    };
  });
  useLayoutEffect(() => (box.current ? open(box.current) : undefined), []);

  // After an undo or somebody else's write the caret moves along with what changed before it.
  useLayoutEffect(() => {
    if (!editor.current || editor.current.shown === paragraphs) return;
    editor.current.shown = paragraphs;
    const { view } = editor.current;
    const { doc, tr, selection } = view.state;
    const next = toTextDocument(paragraphs);
    // Two line feeds stand for the two positions between paragraphs, which puts text index n at
    // document position n + 1.
    const [now, then] = [doc, next].map((one) => one.textBetween(0, one.content.size, '\n\n'));
    let same = 0;
    while (same < selection.head - 1 && now?.[same] === then?.[same]) same += 1;
    // If all before the caret is the same, it stays; else it shifts by the difference in size.
    // 'abc' turned into 'xabc' moves it from 4 to 5, still behind the c.
    const caret =
      same === selection.head - 1 ? selection.head : selection.head + next.content.size - doc.content.size;
    tr.replaceWith(0, doc.content.size, next.content).setMeta('isFromDeck', true);
    // Keeps the caret from falling before the first difference. 'hello' with the caret at 5, cut
    // to 'h', gives 5 + 3 - 7 = 1, raised to 2.
    const within = Math.min(Math.max(caret, same + 1), next.content.size);
    view.dispatch(tr.setSelection(TextSelection.near(tr.doc.resolve(within))));
  }, [paragraphs]);

  return <div ref={box} />;
}
