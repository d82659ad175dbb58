/*
 * Turns the later papers in the material into one line each with day, title and what they say,
 * keeps the lines that isNew accepts, and returns an empty text when none is left.
 */
import { moreLaterPapers } from '#main/knowledge/index.ts';
import { LAYER_CAPS } from '../limits.ts';
import type { PromptDraft } from './PromptDraft.ts';

const HEADING = `# Later papers
They may have changed what was found, in other words. The latest word holds, unless it is a draft.`;

/** What was written since, beside the older papers that the message has found. */
export function laterPapersLayer({ request, material, budget, items, isNew }: PromptDraft): string {
  const { papers, more } = material.laterPapers;
  const lines = papers.map(({ id, title, changedOn, says }) => {
    // Noted even if isNew turns its line down below.
    items.push({ kind: 'context_file', id, name: title, activation: 'always' });
    return `- ${changedOn}, ${title}: ${says}`;
  });
  // Goes through isNew like the papers' lines.
  if (more > 0 && request.loading === 'lazy') lines.push(`- ${moreLaterPapers(more)}`);
  const untold = lines.filter(isNew);
  return untold.length > 0 ? budget.fit([HEADING, ...untold].join('\n'), LAYER_CAPS.context_files) : '';
}
