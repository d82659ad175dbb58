/*
 * Puts the knowledge file that the owner has open before the agent, along with the rules for
 * changing it by tool. The layer takes the file's id from the task's page context, reads the row
 * from the database, reports its stored content to noteShownBlocks, adds an entry to the draft's
 * items, and returns rules and outline as two separate texts.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { noteShownBlocks } from '#main/tools/index.ts';
import { documentToAddressableOutline, parseDocumentJson } from '#shared/documents/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { PromptDraft } from './PromptDraft.ts';

const rules = (title: string): string => `# Knowledge Context File — MANDATORY TOOL USE
The owner is editing the knowledge file **${title}**. "This file", "store this as context", "save this to knowledge" and "add this to the file" refer to it.

- Every request to modify, update, fix, add to, rewrite or change any part of the file MUST be carried out with \`edit({ target: "context_file", patch: { operations: [...] } })\`. Never describe the change in text instead.
- Never create a new file with \`output_context_file\` or a document with \`output_artifact\` for it.
- The file is shown below as an outline, one line per block: \`[block-id] type: text\`.

Operations on blocks, which you should prefer:
- \`update_block\`: by \`id\`; \`content\` takes an inline-content array, a plain string is shorthand for one unstyled run
- \`insert_blocks\`: \`before\` or \`after\` a \`referenceId\`, at the top without one; new blocks are \`{ type, props?, content? }\` of types such as \`paragraph\`, \`heading\` with \`props.level\`, \`bulletListItem\`, \`numberedListItem\`, \`codeBlock\`, \`quote\`
- \`remove_blocks\`: by \`ids[]\`
- \`replace_blocks\`: by \`ids[]\`, keeping the position
- \`move_block\`: by \`id\`, relative to a \`referenceId\`
Operations on text: \`replace\`, \`insert_after\`, \`insert_before\` and \`delete\` with a \`find\` string that matches the outline's text.

Block ids are local to this file: never pass them to \`get_entity\` or \`search_workspace\`. End with a brief summary of what you changed.`;

interface EditedFile {
  /**
   * The full text, or one line with the title when isNew turns the full text down.
   */
  rules: string;
  /** Its blocks, which are a text like any other. */
  outline: string;
}

/** The knowledge file that the owner has open. */
export function editedFileLayer({ request: { task }, items, isNew }: PromptDraft): EditedFile | undefined {
  const { pageContext, workspaceId } = task;
  if (pageContext?.entityType !== 'context_file' || !pageContext.entityId) return undefined;
  // Both conditions count: an id that belongs to another workspace finds no row, and the layer is
  // then undefined, as on a page of another kind.
  const file = getDb()
    .select({ title: knowledgeDocs.title, content: knowledgeDocs.content })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.id, pageContext.entityId), eq(knowledgeDocs.workspaceId, workspaceId)))
    .get();
  if (!file) return undefined;
  noteShownBlocks(task, pageContext.entityId, file.content);
  items.push({ kind: 'context_file_editing', name: `Editing: ${file.title}`, activation: 'always' });
  const title = oneLine(file.title);
  // The title is part of the text that isNew judges, so the same rules under another title are a
  // different text.
  const text = rules(title);
  return {
    rules: isNew(text) ? text : `The owner is still editing the knowledge file **${title}**.`,
    outline: `# Outline of the knowledge file "${title}"\n${outline(file.content)}`,
  };
}

/**
 * Both parsing and rendering stand inside the try: content that fails in either is shown as it is
 * stored, and an empty result becomes "(empty)" so that the heading never stands alone.
 */
function outline(content: string): string {
  try {
    return documentToAddressableOutline(parseDocumentJson(content)) || '(empty)';
  } catch {
    // Not converted yet: it has text, but no blocks.
    return content || '(empty)';
  }
}
