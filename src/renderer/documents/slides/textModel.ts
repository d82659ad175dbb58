/** A text box's paragraphs as a document that can be typed in, and back without loss. */
import { Schema, type Mark, type Node } from 'prosemirror-model';
import { Plugin, type Command, type EditorState, type Transaction } from 'prosemirror-state';
import { Decoration, DecorationSet } from 'prosemirror-view';
import { isSafeLink } from '#shared/externalUrl.ts';
import {
  applyTextFormat,
  cssText,
  paragraphClass,
  paragraphStyle,
  runStyle,
  type SlideParagraph,
  type SlideRun,
} from '#shared/slides/index.ts';
import { changeElements, changeSelected, paragraphsOf } from './commands.ts';
import { selectedElements, type DeckState, type DeckStore } from './deckStore.ts';
import type { OpenText } from './TextBoxEditor.tsx';

export type RunFormat = Omit<SlideRun, 'text'>;
export type ParagraphFormat = Omit<SlideParagraph, 'runs'>;
type ParagraphEdit = (format: ParagraphFormat) => ParagraphFormat;

const MAX_LEVEL = 8;

/**
 * A paragraph keeps its format as an attribute, a run keeps its own as the one `run` mark. A mark
 * replaces another of its type, so a node has at most one and `marks[0]` is its whole format.
 */
const schema = new Schema({
  nodes: {
    doc: { content: 'paragraph+' },
    paragraph: {
      content: 'inline*',
      // `blank` is how text will look that is typed into it while it is empty.
      attrs: { format: { default: {} }, blank: { default: {} } },
      toDOM: () => ['div', 0],
    },
    text: { group: 'inline' },
    lineBreak: {
      group: 'inline',
      inline: true,
      selectable: false,
      toDOM: () => ['br'],
      leafText: () => '\n',
    },
  },
  marks: {
    run: {
      attrs: { format: {} },
      toDOM(mark) {
        const format = mark.attrs.format as RunFormat;
        // A link that `isSafeLink` refuses is drawn as a span but stays in the mark, so it is not
        // lost on the way back. Neither tag gets an href.
        const tag = format.link && isSafeLink(format.link) ? 'a' : 'span';
        return [tag, { style: cssText(runStyle({ ...format, text: '' })) }, 0];
      },
    },
  },
});

const markOf = (format: RunFormat) => schema.marks.run.create({ format });
/**
 * Text without a mark takes the look that its paragraph keeps for empty text.
 */
const formatOf = (marks: readonly Mark[], paragraph: Node) =>
  (marks[0]?.attrs.format ?? paragraph.attrs.blank) as RunFormat;
const withoutText = (run: SlideRun): RunFormat =>
  Object.fromEntries(Object.entries(run).filter(([key]) => key !== 'text'));

/**
 * A run of "a\nb" becomes the text "a", a line break and the text "b", all with the same mark. An
 * empty list still gives one paragraph, because the schema demands it.
 */
export function toTextDocument(paragraphs: SlideParagraph[]): Node {
  const nodes = (paragraphs.length > 0 ? paragraphs : [{ runs: [] }]).map(({ runs, ...format }) => {
    const inline = runs.flatMap((run) => {
      const marks = [markOf(withoutText(run))];
      return (run.text.match(/\n|[^\n]+/g) ?? []).map((piece) =>
        piece === '\n' ? schema.nodes.lineBreak.create(null, null, marks) : schema.text(piece, marks),
      );
    });
    // An empty run yields no node, since a text node cannot be empty. Its format would vanish if
    // `blank` did not hold it.
    return schema.nodes.paragraph.create({ format, blank: runs[0] ? withoutText(runs[0]) : {} }, inline);
  });
  return schema.nodes.doc.create(null, nodes);
}

/**
 * Neighbours with equal marks join into one run, so "a", a break and "b" become "a\nb" again. A
 * node without `text` is a line break and counts as "\n".
 */
function toParagraph(paragraph: Node): SlideParagraph {
  const runs: SlideRun[] = [];
  for (const [at, { text = '\n', marks }] of paragraph.children.entries()) {
    const previous = runs.at(-1);
    if (previous && marks[0]?.isInSet(paragraph.child(at - 1).marks)) previous.text += text;
    else runs.push({ text, ...formatOf(marks, paragraph) });
  }
  // An empty paragraph gets back one empty run with the format kept in `blank`.
  if (runs.length === 0) runs.push({ text: '', ...formatOf([], paragraph) });
  return { runs, ...(paragraph.attrs.format as ParagraphFormat) };
}

export const toParagraphs = (doc: Node): SlideParagraph[] => doc.children.map(toParagraph);

/** How the selection begins, or how the next key will look. */
export function formatAt({
  selection: { $from, empty },
  storedMarks,
}: EditorState): RunFormat & ParagraphFormat {
  // For a range the node after its start counts, because `$from.marks()` at a border between two
  // runs would describe the text before the selection.
  const marks = empty ? (storedMarks ?? $from.marks()) : ($from.nodeAfter?.marks ?? $from.marks());
  return { ...formatOf(marks, $from.parent), ...($from.parent.attrs.format as ParagraphFormat) };
}

const caretFormat = ({ selection: { $from }, storedMarks }: Transaction) =>
  formatOf(storedMarks ?? $from.marks(), $from.parent);

/**
 * With only a caret, the format is stored for the next key and the document stays as it is. With a
 * range, each inline node merges the change into its own format, so making mixed text bold keeps
 * its various colours. Marks do not shift positions, so walking the old `doc` while changing `tr`
 * works.
 */
const formatRuns =
  (format: RunFormat): Command =>
  ({ tr, doc, selection: { from, to, empty } }, dispatch) => {
    if (empty) tr.setStoredMarks([markOf({ ...caretFormat(tr), ...format })]);
    doc.nodesBetween(from, to, (node, at, parent) => {
      if (empty || !node.isInline || !parent) return;
      const mark = markOf({ ...formatOf(node.marks, parent), ...format });
      // Clipped to the selection: for a node from 1 to 6 and a selection from 3 to 9, only 3 to 6
      // is marked.
      tr.addMark(Math.max(at, from), Math.min(at + node.nodeSize, to), mark);
    });
    dispatch?.(tr);
    return true;
  };

export const formatParagraphs =
  (edit: ParagraphEdit): Command =>
  ({ tr, doc, selection: { from, to } }, dispatch) => {
    // Returning false keeps the walk at the paragraphs, as the nodes inside have no `format`
    // attribute of this kind. A caret alone still reaches its own paragraph.
    doc.nodesBetween(from, to, (node, at) => {
      tr.setNodeAttribute(at, 'format', edit(node.attrs.format as ParagraphFormat));
      return false;
    });
    dispatch?.(tr);
    return true;
  };

/**
 * A missing level counts as 0. Indenting at 8 stays at 8, and outdenting at 0 stays at 0.
 */
export const indentBy = (by: number): Command =>
  formatParagraphs((format) => ({
    ...format,
    level: Math.max(0, Math.min(MAX_LEVEL, (format.level ?? 0) + by)),
  }));

/** Each line after the first begins a paragraph like the one that it was put into. */
export const insertLines =
  (lines: string[]): Command =>
  ({ tr }, dispatch) => {
    // Read before the selection is deleted, since afterwards the caret may stand beside text of
    // another format.
    const format = caretFormat(tr);
    tr.deleteSelection();
    for (const [at, line] of lines.entries()) {
      // Read anew for each line, because the split and the insertion before it have moved the
      // caret.
      const { $from } = tr.selection;
      // A link is left out of `blank`, so text typed later into an empty line does not continue
      // it.
      const attrs = { ...$from.parent.attrs, blank: { ...format, link: undefined } };
      if (at > 0) tr.split($from.pos, 1, [{ type: schema.nodes.paragraph, attrs }]);
      // An empty line adds only its paragraph: "a", "" and "b" make three. Passing false keeps the
      // given mark instead of taking over the marks at the caret.
      if (line) tr.replaceSelectionWith(schema.text(line, [markOf(format)]), false);
    }
    dispatch?.(tr);
    return true;
  };

export const insertLineBreak: Command = ({ tr }, dispatch) => {
  // The break inherits the marks at the selection, so it does not cut a run in two.
  dispatch?.(tr.replaceSelectionWith(schema.nodes.lineBreak.create()));
  return true;
};

/** Draws paragraphs as the exports do, and lets no text go without a format. */
export const slideLook = () =>
  new Plugin({
    props: {
      decorations({ doc }) {
        const looks: Decoration[] = [];
        doc.forEach((node, at) => {
          const paragraph = toParagraph(node);
          const look = { class: paragraphClass(paragraph), style: cssText(paragraphStyle(paragraph)) };
          looks.push(Decoration.node(at, at + node.nodeSize, look));
        });
        return DecorationSet.create(doc, looks);
      },
    },
    // Gives unmarked text the look in `blank`. Once everything is marked nothing changes and null
    // is returned, which ends the round of appended transactions.
    appendTransaction(_changes, _before, { doc, tr }) {
      doc.descendants((node, at, parent) => {
        if (!node.isInline || node.marks.length > 0 || !parent) return;
        tr.addMark(at, at + node.nodeSize, markOf(formatOf([], parent)));
      });
      return tr.docChanged ? tr : null;
    },
  });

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
  // Flattening skips boxes without paragraphs, so the look shown comes from the first one that has
  // text to format.
  const [first] = selectedElements(state).flatMap(paragraphsOf);
  return {
    hasText: first !== undefined,
    current: { ...first, ...first?.runs[0] },
    setRuns: (format) =>
      changeSelected(store, (deck, slideId, { id }) => applyTextFormat(deck, slideId, id, format)),
    setParagraphs: (format) =>
      changeElements(store, (element) => {
        // Only text content is replaced; an element of another kind is returned as the same
        // object.
        const paragraphs = paragraphsOf(element).map((paragraph) => ({ ...paragraph, ...format }));
        return element.content.kind === 'text'
          ? { ...element, content: { kind: 'text', paragraphs } }
          : element;
      }),
  };
}
