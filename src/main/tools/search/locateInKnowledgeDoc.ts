import { knowledgeReader, type KnowledgeDocText } from '#main/contracts/knowledgeReader.ts';
import { isProvided } from '#main/contracts/service.ts';
import { plainTextOf } from '../support/plainText.ts';
import { queryTokens, SNIPPET_LEN, snippetAround } from './snippets.ts';

/** Where in a document the answer probably stands. */
export function locateInKnowledgeDoc(
  doc: KnowledgeDocText,
  query: string,
): { snippet: string; section?: string } {
  if (!isProvided(knowledgeReader)) {
    return { snippet: snippetAround(plainTextOf(doc.content, doc.contentFormat), queryTokens(query)) };
  }
  const model = knowledgeReader.readingModelFor(doc);
  const best = model.sections.length > 1 ? knowledgeReader.bestSectionFor(doc, query, model) : undefined;
  const text = best ? model.text.slice(best.start, best.end) : model.text;
  const snippet = knowledgeReader.bestWindow(text, query, SNIPPET_LEN);
  if (!best) return { snippet };
  return { snippet, section: `${best.id} · ${best.title} (open with get_entity section "${best.id}")` };
}
