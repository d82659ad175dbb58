/*
 * Writes inline items as one markdown string. Items first become runs, each a text with its marks,
 * and `joinRuns` then writes them in order with a stack of open marks. A link's label is joined by
 * itself and enters the outer row without marks, so marks around a link close before it.
 */
import { inlineItemText } from './plainText.ts';
import type { InlineItem, TextItem } from './schema.ts';

const MARKS = { bold: '**', italic: '*', strike: '~~' } as const;

interface Run {
  text: string;
  marks: string[];
}

/**
 * Inline items as markdown. Bold, italic, strike and code are kept, other styles dropped, and
 * sourced claims leave nothing. Text is not escaped.
 */
export function inlineContentToMarkdown(content: InlineItem[]): string {
  return joinRuns(
    content.flatMap((item) => {
      if (item.type === 'text') return [textRun(item)];
      if (item.type === 'sourcedClaimNarrative') return (item.content ?? []).map(textRun);
      if (item.type === 'link') {
        // A blank or a round bracket could end a bare address early, so angle brackets enclose it.
        const href = /[\s()]/.test(item.href) ? `<${item.href}>` : item.href;
        return [{ text: `[${joinRuns(item.content.map(textRun))}](${href})`, marks: [] }];
      }
      return [{ text: inlineItemText(item), marks: [] }];
    }),
  );
}

function textRun({ text, styles }: TextItem): Run {
  const marks = Object.entries(MARKS).flatMap(([style, mark]) => (styles[style] ? [mark] : []));
  return { text: styles.code && text.trim() !== '' ? codeSpan(text) : text, marks };
}

function codeSpan(text: string): string {
  // One backtick more than the longest row inside: a single one in the text gives a fence of two.
  const longest = Math.max(0, ...Array.from(text.matchAll(/`+/g), ([ticks]) => ticks.length));
  const fence = '`'.repeat(longest + 1);
  const pad = text.startsWith('`') || text.endsWith('`') ? ' ' : '';
  return `${fence}${pad}${text}${pad}${fence}`;
}

/** Marks that go on from one run to the next stay open, and none touches white space on its inner side. */
function joinRuns(runs: Run[]): string {
  let out = '';
  let space = '';
  let open: string[] = [];
  const closeFrom = (index: number) => {
    out += open.slice(index).toReversed().join('');
    open = open.slice(0, index);
  };
  for (const [index, { text, marks }] of runs.entries()) {
    const core = text.trim();
    if (core === '') {
      space += text;
      continue;
    }
    // Marks close from the inside out, so those inside the ending one close too, and open again
    // below if this run has them.
    const ending = open.findIndex((mark) => !marks.includes(mark));
    if (ending !== -1) closeFrom(ending);
    const start = text.indexOf(core);
    const reach = (mark: string) => {
      const end = runs.findIndex(
        (run, at) => at > index && run.text.trim() !== '' && !run.marks.includes(mark),
      );
      return end === -1 ? runs.length : end;
    };
    // The mark that lasts longest opens first and closes last: with "a" bold and italic and " b"
    // only italic, italic goes outside.
    const opening = marks.filter((mark) => !open.includes(mark)).toSorted((a, b) => reach(b) - reach(a));
    out += space + text.slice(0, start) + opening.join('') + core;
    open.push(...opening);
    space = text.slice(start + core.length);
  }
  closeFrom(0);
  return out + space;
}
