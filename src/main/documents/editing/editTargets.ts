/** What the edit tool does for each kind of content. Each reads, changes and writes without a pause in between. */
import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { artifacts, getDb } from '#main/db/index.ts';
import { isBlockNoteArtifact } from '#main/files/index.ts';
import {
  getKnowledgeDoc,
  InvalidKnowledgeContentError,
  toStoredKnowledgeContent,
  writeKnowledgeDocContent,
} from '#main/knowledge/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import {
  announceEntity,
  describeEditOperations,
  emitTraced,
  knowsEditOperations,
  noteShownBlocks,
  saveArtifactVersion,
  type EditableKind,
  type ToolExecutionContext,
  type ToolInput,
} from '#main/tools/index.ts';
import { type BlockDocument, parseDocumentJson } from '#shared/documents/index.ts';
import { type EditResult, fieldText, unedited } from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';
import { messageOf } from '#shared/messageOf.ts';
import { writeArtifactContent } from '../documentRecord.ts';
import { getArtifact, noteIncludedDraft, type StoredArtifact } from '../record/readArtifacts.ts';
import { describeOperations as describeBlockOperations, NO_OPERATIONS } from './blockOperations.ts';
import { editBlocks } from './editBlocks.ts';
import { updateArtifact } from '../record/writeArtifacts.ts';
import { isNothingLeft, spareNewText } from './spareNewText.ts';
import {
  applyEditSlidesOperations,
  describeOperations as describeSlideOperations,
} from './slideOperations.ts';
import { applyPlainTextOperations } from './textOperations.ts';

export type ArtifactTarget = 'document' | 'slides' | 'spreadsheet';

/**
 * Fields that belong to the patch around an operation; they are left out when its fields are
 * gathered into one.
 */
const NOT_OF_AN_OPERATION = new Set(['operation', 'op', 'operations', 'summary']);

/** Models also send one operation for a list of one, or write its fields into the patch itself. */
export function normalizeOperationsEnvelope(patch: ToolInput): unknown {
  const { operations } = patch;
  if (Array.isArray(operations)) return operations;
  if (isRecord(operations)) return [operations];
  // The first of the two that is a string, so an `operation` of another type does not hide a
  // usable `op`.
  const op = [patch.operation, patch.op].find((name) => typeof name === 'string');
  // A patch with nothing but a new name becomes an empty list, which editArtifact takes as a mere
  // renaming. Otherwise `operations` is passed on as it came, for the engine to refuse.
  if (op === undefined) return operations ?? (fieldText(patch.newName) ? [] : operations);
  // For example { op: "delete", find: "x", summary: "s" } becomes [{ find: "x", op: "delete" }].
  return [
    { ...Object.fromEntries(Object.entries(patch).filter(([key]) => !NOT_OF_AN_OPERATION.has(key))), op },
  ];
}

/** Undefined where the patch leaves the document its name. */
export function newNameOf(patch: ToolInput, { name }: { name: string }): string | undefined {
  const given = fieldText(patch.newName).trim();
  return given === '' || given === name ? undefined : given;
}

/**
 * Empty where nothing is open or the open page shows another type of entity, so callers can test
 * it like a missing id.
 */
const openEntity = ({ pageContext }: AgentTask, type: string): string =>
  (pageContext?.entityType === type && pageContext.entityId) || '';

/**
 * The order matters: a block document is recognised before its file format is looked at, while
 * anything else that has a file format has no target here.
 */
function targetOf(document: StoredArtifact): ArtifactTarget | undefined {
  const { type, fileFormat } = document;
  if (isBlockNoteArtifact(document)) return 'document';
  if (fileFormat) return undefined;
  if (type === 'html') return 'document';
  return type === 'slides' || type === 'spreadsheet' ? type : undefined;
}

/** The document that the patch names, else the open one; or why it cannot be edited as that target. */
export function findTarget(
  target: ArtifactTarget,
  patch: ToolInput,
  task: AgentTask,
): StoredArtifact | string {
  const { workspaceId, roomScope } = task;
  const id = fieldText(patch.artifactId) || openEntity(task, 'artifact');
  if (!id) return 'No document is open. Name one in patch.artifactId; search_workspace finds its id.';
  const document = getArtifact(id);
  // Room access is looked up only for a task that is bound to a room; without one, only the
  // workspace check below applies.
  const access = roomScope && programRooms.getProgramRoomAccessSet(workspaceId, roomScope);
  const isReadable = !access || programRooms.programRoomCanReadEntity(access, 'artifact', id);
  // One answer for a document that is missing, in another workspace or closed to this room, so it
  // does not tell which of them is the case.
  if (!document || document.workspaceId !== workspaceId || !isReadable) return `Artifact not found: ${id}`;

  const { name, fileFormat } = document;
  const actual = targetOf(document);
  if (actual === target) return document;
  // Names the right target, so that the model can repeat the call with it.
  if (actual) return `"${name}" is edited with the target "${actual}".`;
  return fileFormat === 'docx'
    ? `"${name}" is kept as a Word file. Take up patch_document with activate_tools, and change it with that.`
    : `"${name}" is ${fileFormat ? 'an imported file' : 'a folder'} and cannot be edited.`;
}

/**
 * A web page shares the target "document" but is edited as plain text, so it counts as a kind of
 * its own when operations are described.
 */
export function editableKind(target: ArtifactTarget | 'context_file', document: object): EditableKind {
  if (target === 'context_file') return 'document';
  return 'type' in document && document.type === 'html' ? 'web_page' : target;
}

/** The operations, for a model that went wrong because it had not read what it edits. */
const operationsAfter = (task: AgentTask, kind: EditableKind, { errors }: EditResult) =>
  errors.length > 0 && !knowsEditOperations(task, kind)
    ? { operations: describeEditOperations(task, kind) }
    : {};

/** `error` is what marks a result as a failure. */
const failure = (errors: string[]) => ({
  error: [...new Set(errors)].join('; '),
  applied: 0,
  failed: errors.length,
  errors,
});

/**
 * The new content is left out, so the answer to the model does not carry the whole document.
 */
const outcomeOf = ({ applied, errors, changed }: EditResult) => ({
  applied,
  failed: errors.length,
  errors,
  changed,
});

/**
 * The common shape that lets editArtifact treat all targets alike; only editText looks at the
 * third argument's type.
 */
type Engine = (content: string, operations: unknown, document: StoredArtifact) => EditResult;

function editText(content: string, operations: unknown, { type }: StoredArtifact): EditResult {
  if (type === 'html') {
    // The plain text path needs a real list, so the check that editBlocks makes for itself is made
    // here.
    const isList = Array.isArray(operations) && operations.length > 0;
    return isList ? applyPlainTextOperations(content, operations) : unedited(content, NO_OPERATIONS);
  }
  try {
    return editBlocks(readBlocks(content), operations);
  } catch (error) {
    // Damaged content ends as an error with nothing applied, so editArtifact returns before it
    // writes.
    return unedited(content, `Could not read the document's content: ${messageOf(error)}`);
  }
}

const loadEngine = async (target: ArtifactTarget): Promise<Engine> => {
  // Imported on demand, so the spreadsheet code is loaded only once a spreadsheet is edited.
  if (target === 'spreadsheet') return (await import('./sheetOperations.ts')).applyEditSpreadsheetOperations;
  return target === 'slides' ? applyEditSlidesOperations : editText;
};

export async function editArtifact(target: ArtifactTarget, patch: ToolInput, context: ToolExecutionContext) {
  // The only wait comes before the document is read. After it, reading, editing and writing run
  // without a pause, so no other write can slip in between and be overwritten.
  const apply = await loadEngine(target);
  const document = findTarget(target, patch, context.task);
  if (typeof document === 'string') return failure([document]);
  const { id, name, content, draftContent } = document;
  // The owner's unsaved edits are what they see, and stay in the document.
  const text = draftContent ?? content;
  // Given the same text that the engine will edit, draft included. What it returns as operations
  // replaces the patch's own from here on.
  const { operations, changed, errors } = spareNewText(
    context.task,
    id,
    text,
    normalizeOperationsEnvelope(patch),
  );
  if (isNothingLeft(operations, errors)) return { ...failure(errors), id };
  const newName = newNameOf(patch, document);
  // Without a new name an empty list goes on to the engine, which refuses it for a document.
  const isOnlyRenamed = newName !== undefined && Array.isArray(operations) && operations.length === 0;
  if (isOnlyRenamed) {
    updateArtifact({ id, name: newName });
    const renamed = { id, entityType: 'artifact', subType: 'edited', name: newName, renamedFrom: name };
    return announceEntity(context, renamed);
  }
  const result = apply(text, operations, document);
  // These errors arose before the engine ran, so they are put first. They also count as failed in
  // the outcome.
  result.errors.unshift(...errors);
  const help = operationsAfter(context.task, editableKind(target, document), result);
  // Returns before the renaming below, so a patch whose operations all failed leaves the name
  // alone too.
  if (result.applied === 0) return { ...failure(result.errors), id, ...help };
  if (newName) updateArtifact({ id, name: newName });
  // Operations that applied but left the text as it was need no version, no write and no event.
  if (!result.changed) return { id, name: newName ?? name, ...outcomeOf(result), ...help };

  getDb().transaction((tx) => {
    const summary = fieldText(patch.summary).trim();
    // Keeps the stored content, not the draft on which the edit was based. Blank content gets no
    // version.
    if (content.trim())
      saveArtifactVersion(id, content, summary ? `Before: ${summary}` : "Before an agent's edit");
    writeArtifactContent(tx, id, { content: result.newContent });
    if (isBlockNoteArtifact(document)) {
      // The engine turns prose into block JSON, so the format is set along with it. applyBlockEdit
      // refuses an artifact whose format says anything else.
      tx.update(artifacts).set({ contentFormat: 'blocknote' }).where(eq(artifacts.id, id)).run();
    }
  });
  noteIncludedDraft(document);
  noteShownBlocks(context.task, id, result.newContent, changed);
  // Sent after the transaction, so that listeners who read the artifact find what was written.
  eventBus.emit({ type: 'artifact.updated', artifactId: id });
  const describe = target === 'slides' ? describeSlideOperations : describeBlockOperations;
  const edited = announceEntity(context, {
    id,
    entityType: 'artifact',
    subType: 'edited',
    name: newName ?? name,
    ...outcomeOf(result),
    // The list cannot tell which of its lines failed.
    ...(result.errors.length === 0 && { changes: describe(operations as unknown[]) }),
  });
  // A partly failed edit may carry the operations as well, so the model can correct the ones that
  // were refused.
  return { ...edited, ...help };
}

/** Only the file that the owner has open: knowledge steers every agent, and keeps no versions. */
export function findContextFile(patch: ToolInput, task: AgentTask) {
  const id = openEntity(task, 'context_file');
  if (!id) return 'No knowledge file is open. Ask the owner to open it in Knowledge.';
  const file = getKnowledgeDoc(id);
  // A file that does not exist has no workspace either, so this one comparison covers both cases.
  if (file?.workspaceId !== task.workspaceId) return `Knowledge file not found: ${id}`;
  // An artifactId is accepted when it names the open file itself.
  return (fieldText(patch.artifactId) || id) === id
    ? file
    : 'Only the open knowledge file can be edited. Leave artifactId out.';
}

export function editContextFile(patch: ToolInput, context: ToolExecutionContext) {
  const file = findContextFile(patch, context.task);
  // The id may be empty here, when no file is open; `fail` then leaves it out.
  if (typeof file === 'string') return fail(context, openEntity(context.task, 'context_file'), [file]);
  const { id } = file;
  // Parsed before the operations are looked at, so a damaged file is reported as such and not as a
  // failed edit.
  const doc = loadDocument(file.content, file.contentFormat);
  if (typeof doc === 'string') return fail(context, id, [doc]);

  const { operations, changed, errors } = spareNewText(
    context.task,
    id,
    file.content,
    normalizeOperationsEnvelope(patch),
  );
  if (isNothingLeft(operations, errors)) return fail(context, id, errors);
  const result = editBlocks(doc, operations);
  result.errors.unshift(...errors);
  const help = operationsAfter(context.task, 'document', result);
  if (result.applied === 0) return { ...fail(context, id, result.errors), ...help };
  // Without a change nothing is written, but unlike in editArtifact the outcome is still announced
  // below.
  if (result.changed) {
    writeKnowledgeDocContent(getDb(), id, { content: result.newContent });
    noteShownBlocks(context.task, id, result.newContent, changed);
  }
  const edited = { id, entityType: 'context_file', title: file.title, ...outcomeOf(result) };
  return { ...announceEntity(context, edited), ...help };
}

/** Prose is converted; a damaged document throws, since its JSON must not become its text. */
export const readBlocks = (content: string): BlockDocument =>
  content.trim() === ''
    ? { schemaVersion: 1, warnings: [], blocks: [] }
    : parseDocumentJson(toStoredKnowledgeContent(content));

/**
 * Returns the reason as a string instead of throwing; the caller tells the two apart by typeof.
 */
function loadDocument(content: string, contentFormat: string | null): BlockDocument | string {
  try {
    return readBlocks(content);
  } catch (error) {
    // Damaged stored content gets advice on how to repair it, since trying the edit again would
    // fail the same way.
    return error instanceof InvalidKnowledgeContentError
      ? `This knowledge file's stored content is not a readable document (content_format=${contentFormat}): ${error.message} The file needs repairing before it can be edited — tell the user to open it in Knowledge and re-save it, or create a replacement file with output({kind:"context_file"}).`
      : `Could not read the knowledge file's content: ${messageOf(error)}`;
  }
}

/**
 * Emits the failure as structured output and returns the same data, so the trace and the tool's
 * answer agree.
 */
function fail(context: ToolExecutionContext, id: string, errors: string[]) {
  const data = { ...failure(errors), entityType: 'context_file', ...(id && { id }) };
  emitTraced(context, { type: 'structured_output', entityType: 'context_file', data });
  return data;
}
