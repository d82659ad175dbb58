/*
 * Gathers the owner's rules and guideline documents into one text, rules first, and adds an entry
 * to the draft's items for each. The joined text is fitted into the budget under the same cap.
 */
import { LAYER_CAPS } from '../limits.ts';
import { truncate } from '../truncate.ts';
import type { PromptDraft } from './PromptDraft.ts';
import { joinBlocks, knowledgeDocText } from './textBlocks.ts';

/** The rules that the owner has set, which the agent must keep. */
export function guidelinesLayer({ request, material, budget, items }: PromptDraft): string {
  // Unless loading is "full", relevant documents are missing from items and text alike.
  const documents = material.guidelines.filter(({ why }) => request.loading === 'full' || why !== 'relevant');
  for (const { name } of material.rules) items.push({ kind: 'guideline', name, activation: 'always' });
  for (const { title, why, score } of documents) {
    const activation = why === 'relevant' ? 'smart' : 'always';
    items.push({ kind: 'guideline', name: title, activation, ...(score !== undefined && { score }) });
  }
  // Being a generator, it reads a document's text only when joinBlocks asks for that block.
  function* blocks() {
    for (const { name, rule } of material.rules) yield `## ${name}\n${truncate(rule)}`;
    for (const { id, title } of documents) {
      yield `## ${title}\n${truncate(knowledgeDocText(id), 'guideline', id)}`;
    }
  }
  const cap = LAYER_CAPS.guidelines;
  return budget.fit(joinBlocks('# Guidelines — follow them', blocks(), cap), cap);
}
