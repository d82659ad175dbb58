import { type InlineItem, inlineItemText, type TextItem } from '#shared/documents/index.ts';

/**
 * Puts a text in place of a range of a block's text, in the styles of the run where the range begins. Nothing
 * when that would cut into a link.
 */
export function replaceInlineRange(
  runs: InlineItem[],
  start: number,
  end: number,
  newText: string,
): InlineItem[] | undefined {
  const result: InlineItem[] = [];
  let unplaced = newText;
  const take = () => {
    const text = unplaced;
    unplaced = '';
    return text;
  };
  const plainRun = (): TextItem => ({ type: 'text', text: take(), styles: {} });

  let runEnd = 0;
  for (const run of runs) {
    const runStart = runEnd;
    runEnd += inlineItemText(run).length;
    const overlaps = start === end ? runStart <= start && start <= runEnd : runStart < end && runEnd > start;
    const [from, to] = [Math.max(0, start - runStart), end - runStart];
    if (!overlaps) {
      if (runStart >= end) result.push(plainRun());
      result.push(run);
    } else if (run.type === 'text') {
      result.push({ ...run, text: run.text.slice(0, from) + take() + run.text.slice(to) });
    } else if (run.type === 'sourcedClaimInline') {
      // It has no text, so nobody who quotes the words around it knows that it is there.
      result.push(run);
    } else if (runStart >= start && runEnd <= end) {
      result.push(plainRun());
    } else if (run.type === 'link') {
      return undefined;
    } else if (start === end && (start === runStart || start === runEnd)) {
      // What is added beside a sourced passage is not from its source.
      result.push(...(start === runStart ? [plainRun(), run] : [run]));
    } else {
      const content = replaceInlineRange(run.content ?? [], from, to, take()) as TextItem[];
      result.push({ ...run, content });
    }
  }
  return coalesce([...result, plainRun()]);
}

function coalesce(runs: InlineItem[]): InlineItem[] {
  const result: InlineItem[] = [];
  for (const run of runs) {
    if (run.type === 'text' && run.text === '') continue;
    const last = result.at(-1);
    if (
      run.type === 'text' &&
      last?.type === 'text' &&
      JSON.stringify(last.styles) === JSON.stringify(run.styles)
    ) {
      result[result.length - 1] = { ...last, text: last.text + run.text };
    } else {
      result.push(run);
    }
  }
  return result;
}
