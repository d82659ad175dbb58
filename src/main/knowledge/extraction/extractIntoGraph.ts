import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { isErased } from '../graph/sources.ts';
import { claimExtractor, type ExtractionInput } from './claimExtractor.ts';

/** Draws knowledge from a source that was just captured and writes it under that source. Never fails. */
export async function extractIntoGraph(source: ExtractionInput & { sourceId: string }): Promise<void> {
  const result = await claimExtractor.extractClaims(source);
  // It was forgotten while the model read it.
  if (isErased(knowledgeCore.getSource(source.sourceId))) return;
  knowledgeCore.persistExtractionResult(source.workspaceId, source.sourceId, result);
}
