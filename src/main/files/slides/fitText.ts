import type { SlideParagraph, SlideRect } from '#shared/slides/index.ts';

/** Of a letter, in shares of its size, as an average of common fonts. */
const LETTER_WIDTH = 0.5;
/** As slides are drawn here, which is a little wider than in PowerPoint. */
const [LINE_HEIGHT, GAP, LEVEL_INDENT, MARKER] = [1.3, 0.25, 16, 1.25];
const USUAL_SIZE = 16;
const SMALLEST = 0.5;

const sizeOf = ({ runs }: SlideParagraph) => runs[0]?.fontSize ?? USUAL_SIZE;

function heightOf(paragraphs: SlideParagraph[], width: number, scale: number): number {
  return paragraphs.reduce((height, paragraph) => {
    const size = sizeOf(paragraph) * scale;
    const marker = paragraph.bullet && paragraph.bullet !== 'none' ? MARKER * size : 0;
    const room = Math.max(size, width - (paragraph.level ?? 0) * LEVEL_INDENT - marker);
    const lines = paragraph.runs
      .map(({ text }) => text)
      .join('')
      .split('\n')
      .reduce((count, line) => count + Math.max(1, Math.ceil((line.length * LETTER_WIDTH * size) / room)), 0);
    return height + (lines * LINE_HEIGHT + GAP) * size;
  }, 0);
}

/** Makes a text smaller that would end below its box, as PowerPoint does where a box asks for it. */
export function fitText(
  paragraphs: SlideParagraph[],
  { w, h }: SlideRect,
  padding: number,
): SlideParagraph[] {
  let scale = 1;
  while (scale > SMALLEST && heightOf(paragraphs, w - 2 * padding, scale) > h - 2 * padding) scale -= 0.05;
  if (scale === 1) return paragraphs;
  const smaller = (size = USUAL_SIZE) => Math.round(size * scale * 2) / 2;
  return paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => ({ ...run, fontSize: smaller(run.fontSize) })),
  }));
}
