/*
 * Picks the section of a knowledge document that best fits a query and cuts a snippet from it,
 * with a hint for opening that section.
 */
import { bestSectionFor, bestWindow, type KnowledgeDocText, readingModelFor } from '#main/knowledge/index.ts';
import { SNIPPET_LEN } from './snippets.ts';

/** Where in a document the answer probably stands. */
export function locateInKnowledgeDoc(
  doc: KnowledgeDocText,
  query: string,
): { snippet: string; section?: string } {
  const model = readingModelFor(doc);
  // With a single section there is nothing to choose, so the window is sought in the whole text.
  const best = model.sections.length > 1 ? bestSectionFor(doc, query, model) : undefined;
  const text = best ? model.text.slice(best.start, best.end) : model.text;
  const snippet = bestWindow(text, query, SNIPPET_LEN);
  if (!best) return { snippet };
  return { snippet, section: `${best.id} · ${best.title} (open with get_entity section "${best.id}")` };
}
