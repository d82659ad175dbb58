import { eq } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { storedText } from '../material/storedText.ts';

/**
 * Blocks with blank lines between them. Reading stops once they fill the layer: a workspace may have a thousand
 * documents, and what comes after would be cut off anyway.
 */
export function joinBlocks(heading: string, blocks: Iterable<string>, cap: number): string {
  let text = '';
  for (const block of blocks) {
    if (!block) continue;
    text += text ? `\n\n${block}` : block;
    if (text.length > cap) break;
  }
  return text && `${heading}\n${text}`;
}

export function knowledgeDocText(id: string): string {
  const row = getDb()
    .select({ content: knowledgeDocs.content })
    .from(knowledgeDocs)
    .where(eq(knowledgeDocs.id, id))
    .get();
  return storedText(row?.content);
}
