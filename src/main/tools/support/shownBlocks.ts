/**
 * What an agent was shown of a document's blocks. The edit that it writes from that must not replace what the
 * owner has typed since.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import {
  type Block,
  documentToPlainText,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from '#shared/documents/index.ts';

/** By document, then by block. */
const shownTo = new WeakMap<AgentTask, Map<string, Map<string, string>>>();

function textsOf(content: string): Map<string, string> {
  const texts = new Map<string, string>();
  const visit = (block: Block): void => {
    texts.set(block.id, documentToPlainText({ schemaVersion: 1, warnings: [], blocks: [block] }));
    block.children.forEach(visit);
  };
  if (isBlockNoteDocumentJson(content)) parseDocumentJson(content).blocks.forEach(visit);
  return texts;
}

/** `unseen` names blocks whose new text the agent still does not know. */
export function noteShownBlocks(
  task: AgentTask,
  documentId: string,
  content: string,
  unseen: ReadonlyMap<string, string> = new Map(),
): void {
  const documents = shownTo.get(task) ?? new Map<string, Map<string, string>>();
  const known = documents.get(documentId);
  const texts = textsOf(content);
  for (const id of unseen.keys()) texts.set(id, known?.get(id) ?? '');
  shownTo.set(task, documents.set(documentId, texts));
}

/**
 * The blocks whose text is no longer what the agent was shown, with that text. An agent that was shown nothing
 * counts as having seen what stands there now.
 */
export function changedSinceShown(task: AgentTask, documentId: string, content: string): Map<string, string> {
  const known = shownTo.get(task)?.get(documentId);
  if (!known) noteShownBlocks(task, documentId, content);
  return new Map([...textsOf(content)].filter(([id, text]) => known?.has(id) && known.get(id) !== text));
}
