/*
 * Puts the documents of the turn into the prompt, unless loading is lazy: then it returns nothing
 * and records no items. Texts above MAX_ARTIFACT_CHARS are cut and end with a pointer for reading
 * on, but spreadsheets stay whole.
 */
import { LAYER_CAPS, MAX_ARTIFACT_CHARS } from '../limits.ts';
import { documentText, type TurnDocument } from '../material/documents.ts';
import { readOn } from '../truncate.ts';
import type { PromptDraft } from './PromptDraft.ts';
import { joinBlocks } from './textBlocks.ts';

/** The start of each document that the turn is about, for agents that cannot read it on demand. */
export function relevantDocumentsLayer({ request, material, budget, items }: PromptDraft): string {
  if (request.loading === 'lazy') return '';
  for (const { name, score } of material.documents) {
    items.push({ kind: 'artifact', name, activation: 'smart', ...(score !== undefined && { score }) });
  }
  const cap = LAYER_CAPS.artifacts;
  // The iterator builds a block only when joinBlocks asks for it, so documents beyond the cap are
  // never rendered.
  const blocks = material.documents.values().map(documentBlock);
  return budget.fit(joinBlocks('# Relevant Documents', blocks, cap), cap);
}

function documentBlock(document: TurnDocument): string {
  const { id, name, type } = document;
  const text = documentText(document);
  const isWhole = type === 'spreadsheet' || text.length <= MAX_ARTIFACT_CHARS;
  return `## ${name} (${type})\n${isWhole ? text : `${text.slice(0, MAX_ARTIFACT_CHARS)}\n${readOn('artifact', id)}`}`;
}
