import { expect, test } from 'vitest';
import {
  BUILTIN_THEMES,
  getDefaultTheme,
  marpToPresentation,
  readSlideContent,
  readSlideContentForEditing,
  type Slide,
} from './index.ts';

const DECK = `---
theme: "Gaia"
---
<style>
h1 { color: red }
</style>

# **Spring** plan
## For the bank
<!-- Speaker notes: Smile.
# Not a title -->

---

<!-- _class: unheard-of -->
# Ovens
## Two of them
![new](oven.png "The oven") ![old](old.png)
- A \`deck\` **oven**
2. __Cheap__
### Skipped
Plain \`code\` **line**
<!-- _paginate: false -->

---

<!-- _CLASS: quote -->
> **Best** bread
>
> A customer

---

# Thanks
`;

const partsOf = ({ elements }: Slide) =>
  elements.map(({ role, content }) => [
    role,
    content.kind === 'text' ? content.paragraphs.map(({ runs }) => runs[0]?.text).join('|') : content,
  ]);

test.each(['\n', '\r\n'])('slide markdown becomes a deck (line ends %j)', (lineEnd) => {
  const { theme, slides } = marpToPresentation(DECK.replaceAll('\n', lineEnd));
  expect(theme.id).toBe('warm-narrative');
  expect(slides.map(({ layout }) => layout)).toEqual([
    'title-slide',
    'title-content',
    'title-content',
    'section-header',
  ]);
  expect(slides[0]?.notes).toBe('Smile.\n# Not a title');
  expect(slides.map(partsOf)).toEqual([
    [
      ['title', 'Spring plan'],
      ['subtitle', 'For the bank'],
    ],
    [
      ['title', 'Ovens'],
      ['subtitle', 'Two of them'],
      ['body', 'A deck oven|Cheap|Plain `code` line'],
      ['image', { kind: 'image', src: 'oven.png' }],
    ],
    [['body', '**Best** bread|A customer']],
    [['title', 'Thanks']],
  ]);
});

test('titles at the second level are titles, and the line under the first is its subtitle', () => {
  const { slides } = marpToPresentation(
    '## Signs\nWhat shops **pay**\n\n---\n\n## Prices\n- One\n\n---\n\n## End',
  );
  expect(slides.map(partsOf)).toEqual([
    [
      ['title', 'Signs'],
      ['subtitle', 'What shops pay'],
    ],
    [
      ['title', 'Prices'],
      ['body', 'One'],
    ],
    [['title', 'End']],
  ]);
});

test('nothing on a slide covers anything else', () => {
  const rects = marpToPresentation(DECK).slides[1]?.elements.map(({ rect }) => rect) ?? [];
  const covered = rects.filter((a) =>
    rects.some((b) => a !== b && a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h),
  );
  expect(covered).toEqual([]);
});

test('no text has the colour of what it stands on', () => {
  for (const theme of BUILTIN_THEMES) {
    const { slides } = marpToPresentation(
      `---\ntheme: ${theme.id}\n---\n${DECK.replace(/^---.*?---\n/s, '')}`,
    );
    expect(slides.at(-1)?.background).toBeDefined();
    for (const { background, elements } of slides) {
      const texts = elements.flatMap(({ content }) => (content.kind === 'text' ? content.paragraphs : []));
      const colours = texts.flatMap(({ runs }) => runs.map(({ color }) => color));
      expect(colours).not.toContain(background?.color ?? theme.palette.background);
    }
  }
});

test('a deck that opens with a separator keeps its first slide', () => {
  const { theme, slides } = marpToPresentation('---\n# One\n---\n# Two');
  expect([theme, slides.length]).toEqual([getDefaultTheme(), 2]);
});

test('a stored deck reads back as it is; a damaged one is shown, and never offered for editing', () => {
  const { presentation } = readSlideContent(DECK);
  const stored = JSON.stringify(presentation);
  expect(stored).toMatch(/^\{"schemaVersion"/);
  expect(readSlideContentForEditing(stored)).toEqual({
    format: 'json-v1',
    presentation,
    convertedFromMarp: false,
  });
  expect(readSlideContentForEditing(DECK)?.convertedFromMarp).toBe(true);
  for (const damaged of [stored.slice(0, -9), stored.replace('"textbox"', '"chart"')]) {
    expect(readSlideContent(damaged).convertedFromMarp).toBe(true);
    expect(readSlideContentForEditing(damaged)).toBeNull();
  }
});

test('two headed columns stand side by side, and a table reads line by line', () => {
  const deck = `<!-- _class: two-col -->\n# Time\n### Today\n- By hand\n### June\n| Job | Hours |\n|---|--:|\n| Quote | **2** |`;
  const [, ...columns] = marpToPresentation(deck).slides[0]?.elements ?? [];
  expect(
    columns.map(
      ({ content }) => content.kind === 'text' && content.paragraphs.map(({ runs }) => runs[0]?.text),
    ),
  ).toEqual([
    ['Today', 'By hand'],
    ['June', 'Job · Hours', 'Quote · 2'],
  ]);
});

test('a few words stand large, much text still fits, and steps keep their numbers', () => {
  const listOf = (lines: string[]) => {
    const { slides } = marpToPresentation(`# Cover\n\n---\n\n# Plan\n${lines.join('\n')}\n\n---\n\n# End`);
    const { content } = slides[1]!.elements[1]!;
    const [first] = content.kind === 'text' ? content.paragraphs : [];
    return [first?.bullet, first?.runs[0]?.fontSize];
  };
  expect(listOf(['1. Approval', '2. Posts made'])).toEqual(['number', 28]);
  expect(listOf(['- Approval', '2. Posts made'])).toEqual(['disc', 28]);
  expect(listOf(Array<string>(8).fill(`- ${'Posts along the river '.repeat(5)}`))).toEqual(['disc', 20]);
});
