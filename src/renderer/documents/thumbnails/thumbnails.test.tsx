/*
 * Renders PaperThumb in a browser with different types and previews and compares the text that can
 * be read. Colours and layout are not checked.
 */
import type { ComponentProps } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { PaperThumb } from './PaperThumb.tsx';

const deck = { kind: 'slides', title: 'Pitch', subtitle: 'May', count: 12 } as const;

// A missing preview reads as nothing, since the bars hold no text. "PDF" comes twice: on the card
// and in the corner.
test.each<[Omit<ComponentProps<typeof PaperThumb>, 'name'>, string]>([
  [{ type: 'note' }, ''],
  [{ type: 'note', preview: { kind: 'empty' } }, 'Terms|Empty'],
  [{ type: 'document', fileFormat: 'pdf', preview: { kind: 'empty' } }, 'Terms|PDF file|PDF'],
  [{ type: 'html', preview: { kind: 'html', title: null, lines: [] } }, 'Page'],
  [{ type: 'slides', preview: deck }, 'Pitch|May|12 slides'],
  [{ type: 'slides', preview: deck, compact: true }, 'Pitch'],
  [
    { type: 'spreadsheet', preview: { kind: 'sheet', columns: ['Sum'], rows: [['9']], sheets: ['May'] } },
    'A|1|Sum|2|9|May',
  ],
  [
    { type: 'spreadsheet', preview: { kind: 'sheet', columns: ['A'], rows: [['9']], sheets: ['May'] } },
    'A|1|9|May',
  ],
])('%j reads "%s"', async (props, text) => {
  // Breaks and tabs between blocks and cells become "|", so one string also checks the order.
  const { container } = await render(<PaperThumb name="Terms" {...props} />);
  expect(container.innerText.trim().replaceAll(/\s*[\n\t]\s*/g, '|')).toBe(text);
});
