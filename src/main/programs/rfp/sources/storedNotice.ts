/** What the searches have kept of a notice, whole: its page as it was read, and the text that came with its listing. */
import { LISTING_TOOL, newestAssessmentOf } from '../discovery/assessment/assessmentRows.ts';
import { lettersOf } from './segments.ts';

/** Shorter passages, such as a page's labels, say nothing by themselves. */
const MIN_PASSAGE_CHARS = 12;

/** The sentences and lines that the known text lacks, each once. */
export function newPassages(text: string, known: string): string {
  let letters = lettersOf(known);
  const isNew = (passage: string) => {
    const own = lettersOf(passage);
    if (own.length < MIN_PASSAGE_CHARS || letters.includes(own)) return false;
    letters += own;
    return true;
  };
  return text
    .split('\n')
    .map((line) =>
      line
        .split(/(?<=[.;!?])\s+/)
        .filter(isNew)
        .join(' '),
    )
    .filter(Boolean)
    .join('\n');
}

/** Empty when nothing is kept that the known text does not say. */
export function storedNotice(workspaceId: string, opportunityKey: string, known = ''): string {
  const kept = newestAssessmentOf(workspaceId, opportunityKey)?.result.evidence ?? [];
  let text = '';
  for (const { content } of kept
    .filter(({ sourceTool }) => sourceTool !== LISTING_TOOL)
    .toSorted((a, b) => b.content.length - a.content.length))
    text = [text, newPassages(content, known + text)].filter(Boolean).join('\n\n');
  return text;
}
