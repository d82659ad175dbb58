/** Sets a table's numbers under each other by their ends, as it is on paper, also while they are typed. */
import { createExtension } from '@blocknote/core';
import { type EditorState, Plugin, PluginKey } from 'prosemirror-state';
import { Decoration, DecorationSet } from 'prosemirror-view';
import { paperColumns } from '#shared/documents/paperColumns.ts';

const key = new PluginKey<DecorationSet>('amount-columns');

/** Where the owner has aligned a cell himself, its own style stands. */
function amountCells({ doc }: EditorState): DecorationSet {
  const found: Decoration[] = [];
  doc.descendants((table, start) => {
    if (table.type.name !== 'table') return !table.isTextblock;
    const rows = table.children.map((row) => row.children.map((cell) => ({ text: cell.textContent })));
    const columns = paperColumns(rows);
    table.forEach((row, rowStart) =>
      row.forEach((cell, cellStart, index) => {
        if (!columns[index]?.isOfAmounts) return;
        const from = start + rowStart + cellStart + 2;
        found.push(Decoration.node(from, from + cell.nodeSize, { class: 'is-amount' }));
      }),
    );
    return false;
  });
  return DecorationSet.create(doc, found);
}

export const amountColumns = createExtension({
  key: 'amountColumns',
  prosemirrorPlugins: [
    new Plugin({
      key,
      state: {
        init: (_, state) => amountCells(state),
        apply: (transaction, cells, _, state) => (transaction.docChanged ? amountCells(state) : cells),
      },
      props: { decorations: (state) => key.getState(state) },
    }),
  ],
});
