import { getDb } from '#main/db/index.ts';
import { moveArtifactToKnowledge } from '#main/knowledge/index.ts';
import {
  type Block,
  type InlineItem,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import type { KnowledgeActivationMode } from '#shared/knowledge/index.ts';
import { claimValues } from '../export/claimValues.ts';
import { deleteBelongings } from './deleteArtifacts.ts';

/** Knowledge has no sourced values: they go along as what they last came to. */
export function moveToKnowledge(
  workspaceId: string,
  artifactId: string,
  folder: string,
  activationMode: KnowledgeActivationMode,
) {
  return getDb().transaction(
    (tx) => {
      const doc = moveArtifactToKnowledge(workspaceId, artifactId, folder, activationMode, (content) =>
        withValuesWrittenOut(content, workspaceId),
      );
      deleteBelongings(tx, artifactId);
      return doc;
    },
    { behavior: 'immediate' },
  );
}

export function withValuesWrittenOut(content: string, workspaceId: string): string {
  if (!content.includes('sourcedClaim') || !isBlockNoteDocumentJson(content)) return content;
  const document = parseDocumentJson(content);
  const claims = claimValues(workspaceId);

  const writeItems = (items: InlineItem[]) => {
    const plain = items.flatMap((item) => {
      if (item.type === 'sourcedClaimInline') return claims.inline(item.props.id);
      return item.type === 'sourcedClaimNarrative' ? ((item.content ?? []) as InlineItem[]) : item;
    });
    items.splice(0, items.length, ...plain);
  };
  const write = (block: Block) => {
    if (block.type === 'sourcedClaimBlock') {
      const { type, content: own } = claims.block(block.props.id);
      Object.assign(block, {
        type,
        props: {},
        content: Array.isArray(own) ? own : { type: 'tableContent', ...own },
      });
    }
    if (Array.isArray(block.content)) writeItems(block.content);
    else {
      for (const cell of block.content?.rows.flatMap((row) => row.cells) ?? []) {
        writeItems(Array.isArray(cell) ? cell : cell.content);
      }
    }
    block.children.forEach(write);
  };
  document.blocks.forEach(write);
  return JSON.stringify(document);
}
