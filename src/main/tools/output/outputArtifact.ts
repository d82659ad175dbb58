/*
 * Saves a document after checking its payload, whether its workflow keeps documents at all, and
 * its text. The text goes through verification, which may send it back once; after that it is
 * stored with the doubtful links stripped and warnings beside it. Decks and sheets are then
 * converted to the form their editors read, the row is inserted, and the new id is noted in the
 * turn's context and announced. The counting of attempts lives in the context's map and is shared
 * with the saving of context files.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { artifacts, getDb, playbooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { prepareArtifactContent } from '#main/files/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { parseSpreadsheetForEditing, serializeSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { resolveScope } from '../evidence/resolveScope.ts';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { choice, requiredText } from '../support/parseInput.ts';
import { buildRepairHint, stripFabricatedUrlsToWarnings } from '../verification/repair.ts';
import { verify, type VerificationRequest } from '../verification/verify.ts';
import { decideRunOutputDocument } from './decideRunOutputDocument.ts';
import { originOf, readPayload, type OutputOperation } from './outputKinds.ts';

const DOCUMENT_TYPES = [
  'document',
  'report',
  'note',
  'draft',
  'email_draft',
  'slides',
  'spreadsheet',
  'html',
] as const;

/**
 * Only the index is required of a citation; the loose object keeps further fields, such as metric
 * and tool, so they reach the stored row.
 */
const CitationSchema = z.looseObject({ index: z.number() });

const ArtifactPayload = z.object({
  name: requiredText,
  type: choice(DOCUMENT_TYPES, 'document'),
  content: requiredText,
  citations: z.array(CitationSchema).nullish(),
});

/** The document that a payload describes, or the answer when none is saved. */
function readArtifact(payload: ToolInput, context: ToolExecutionContext) {
  const { data, error } = readPayload(ArtifactPayload, payload);
  if (error !== undefined) return { refusal: { error } };
  // Asked before verification, so a document that will not be kept costs no check and uses up no
  // attempt.
  if (jobRunWithholdsDocument(context))
    return { refusal: { saved: false, name: data.name, message: WITHHELD } };
  return { data };
}

/** Undefined for a document that would be saved. */
export const refuseArtifact: OutputOperation = (payload, context) => readArtifact(payload, context).refusal;

export const outputArtifactImpl: OutputOperation = async (payload, context) => {
  const { data, refusal } = readArtifact(payload, context);
  if (refusal) return refusal;
  const { name, type } = data;
  const citations = data.citations ?? undefined;

  // The name is part of the key, so a second call with the same name counts as attempt 2, while a
  // document under a new name starts again at 1.
  const { attempt, scopeId, result } = await verifyAttempt(context, `artifact:${name}`, {
    content: data.content,
    artifactType: type,
    format: declaredFormat(context.task),
    citations,
  });
  // Only the first failure sends the text back for repair. From the second attempt on the document
  // is saved anyway, with the stripping below, so a model that can't mend its links doesn't lose
  // the work.
  if (!result.ok && attempt === 1) return { error: buildRepairHint(result), _repairHint: true };
  const { content: text, warnings } = stripFabricatedUrlsToWarnings(result, data.content);
  // Conversion has to follow the stripping: it may turn the markdown into JSON, and the
  // verification result belongs to the text as it was written.
  const content = await editableContent(type, text);

  const id = generateId();
  const now = timestamp();
  // Warnings are null when the task has no evidence scope, and a list, perhaps an empty one, when
  // it has one. The answer to the model carries them in both cases if there are any.
  getDb()
    .insert(artifacts)
    .values({
      ...prepareArtifactContent({ type, content }),
      ...originOf(context),
      id,
      workspaceId: context.workspaceId,
      name,
      type,
      citations,
      warnings: scopeId ? warnings : null,
      createdAt: now,
      lastModified: now,
    })
    .run();
  // Lets later work in the same context find the document by name; a second one of that name takes
  // over the entry.
  context.createdArtifacts.set(name, id);
  eventBus.emit({ type: 'artifact.created', artifactId: id, artifactType: type });
  const created = announceEntity(context, { id, entityType: 'artifact', name, type });
  return { ...created, ...(citations && { citations }), ...(warnings.length > 0 && { warnings }) };
};

/** Models write decks and sheets as markdown, and their editors need a form of their own. */
async function editableContent(type: string, text: string): Promise<string> {
  // A text that begins with a brace is taken for a presentation already in the editor's form and
  // kept as it is. A deck such as "# Plan" is converted.
  if (type === 'slides' && !text.startsWith('{')) {
    const { marpToPresentation } = await import('#shared/slides/index.ts');
    return JSON.stringify(marpToPresentation(text));
  }
  // Converted only when the spreadsheet parser can't read the text, so content already in the
  // editor's form is not wrapped a second time.
  if (type === 'spreadsheet' && !parseSpreadsheetForEditing(text)) {
    const { spreadsheetOfText } = await import('#shared/spreadsheets/spreadsheetOfText.ts');
    return serializeSpreadsheetContent(spreadsheetOfText(text));
  }
  return text;
}

/** Verifies what a turn wants to store, and counts its attempts under the key. */
export async function verifyAttempt(
  { workspaceId, task, trace, textsRead, isGivenAddress, verifierAttempts }: ToolExecutionContext,
  key: string,
  text: Pick<VerificationRequest, 'content' | 'artifactType' | 'format' | 'citations'>,
) {
  // Counted before the check is awaited, so an attempt whose verification throws is still used up.
  // The first call under a key finds no entry and gives 0 + 1 = 1.
  const attempt = (verifierAttempts.get(key) ?? 0) + 1;
  verifierAttempts.set(key, attempt);
  const scopeId = resolveScope(task)?.scopeId ?? null;
  const { incognito, private: isPrivate, userMessage: wish } = task;
  const author = { trace, wish, textsRead, isGivenAddress, incognito, isPrivate };
  const result = await verify({ ...text, ...author, workspaceId, scopeId, attempt });
  return { attempt, scopeId, result };
}

/** Whether a step's document stays out of the workspace, because the playbook sends its result elsewhere. */
function jobRunWithholdsDocument({ task }: Pick<ToolExecutionContext, 'task'>): boolean {
  // Only steps of a playbook can be withheld. Chats save freely, and so does the work of a room,
  // for which documents are the one kind of output allowed.
  if (task.type !== 'playbook-step' || task.roomScope) return false;
  // The task's own run is looked up first and its parent's only if that finds no row, as a step
  // may run under an id that has none. With neither, the document is saved.
  const run = readRun(task.runId) ?? readRun(task.parentRunId);
  if (!run) return false;
  // A rehearsal's playbook exists only inside its run.
  const playbook =
    getDb()
      .select({ outputDestination: playbooks.outputDestination })
      .from(playbooks)
      .where(eq(playbooks.id, run.playbookId))
      .get() ??
    run.playbookSnapshot ??
    undefined;
  // The stored playbook goes before the run's snapshot, so a destination changed during a run
  // already counts for its next document.
  return !decideRunOutputDocument({ playbook, runInputs: run.inputs }).save;
}

function readRun(runId: string | undefined) {
  if (!runId) return undefined;
  const { id, playbookId, inputs, playbookSnapshot } = workflowRuns;
  return getDb()
    .select({ playbookId, inputs, playbookSnapshot })
    .from(workflowRuns)
    .where(eq(id, runId))
    .get();
}

/** The form that the playbook asks for: of the task's own step, else of the whole result. */
function declaredFormat({ type, playbookId, stepId }: AgentTask): string | undefined {
  // Work outside a playbook step declares no format, and verification then gets undefined.
  if (type !== 'playbook-step' || !playbookId) return undefined;
  const { steps, finalOutput, id } = playbooks;
  const playbook = getDb().select({ steps, finalOutput }).from(playbooks).where(eq(id, playbookId)).get();
  // With a step format of "table" and a final format of "report", the step's wins. If the step is
  // not found or names no format, the final output's is used.
  const step = playbook?.steps?.find((candidate) => candidate.id === stepId);
  return step?.outputFormat ?? playbook?.finalOutput?.format;
}

const WITHHELD =
  'This workflow saves no documents, so nothing was saved. Give the text as your final answer instead. If its instructions ask for a document, add that the owner can have it save documents by asking for that in a chat.';
