/** The moments at which an agent lacked something about the company. */
import { and, desc, eq, gte, inArray, isNull, sql } from 'drizzle-orm';
import {
  getDb,
  knowledgeDocs,
  knowledgeGapSignals as signals,
  memoryItems,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { firstPlaceholder, KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { cachedFromDocText } from '../docs/docText.ts';

const log = createLogger('knowledge-gaps');

/**
 * Longer text is cut, not refused. The question is cut before it is compared, so two questions
 * that differ only after 500 characters count as the same.
 */
const MAX_QUESTION = 500;
const MAX_ANSWER = 1000;
const MAX_EXCERPT = 300;

/** These come back empty-handed on every quiet day. */
const INBOX_WORK = /\binbox\s+(?:watch|triage)\b/i;

export type GapSignal = typeof signals.$inferSelect;

/**
 * Leaves out id and createdAt, which are set on storing, and consumedAt and gapId, which are set
 * when a pass consumes the signal.
 */
export type GapSignalInput = Pick<GapSignal, 'workspaceId' | 'kind' | 'question'> &
  Partial<Pick<GapSignal, 'answer' | 'excerpt' | 'runId' | 'sessionId' | 'agentId'>>;

/** False for a blank question, and for one that the same run or chat has raised before. */
export function storeGapSignal(input: GapSignalInput): boolean {
  const { workspaceId, kind, runId, sessionId } = input;
  // Folding whitespace first lets the same question match however it was wrapped: " Which\n size?
  // " becomes "Which size?".
  const question = input.question.replaceAll(/\s+/g, ' ').trim().slice(0, MAX_QUESTION);
  if (!question) return false;
  const inChat = sessionId ? eq(signals.sessionId, sessionId) : undefined;
  // The run decides if there is one, otherwise the chat. With neither, the last condition is
  // undefined and drops out, so the question is stored once per kind in the whole workspace.
  const isSame = and(
    eq(signals.workspaceId, workspaceId),
    eq(signals.kind, kind),
    eq(signals.question, question),
    runId ? eq(signals.runId, runId) : inChat,
  );
  if (getDb().select({ id: signals.id }).from(signals).where(isSame).get()) return false;
  // The cleaned values must follow the spread, or the raw input would overwrite them. A blank
  // answer or excerpt is stored as null.
  getDb()
    .insert(signals)
    .values({
      ...input,
      id: generateId(),
      question,
      answer: input.answer?.trim().slice(0, MAX_ANSWER) || null,
      excerpt: input.excerpt?.trim().slice(0, MAX_EXCERPT) || null,
      createdAt: timestamp(),
    })
    .run();
  return true;
}

/** Runs that ended with nothing, and context documents that were never filled in. Never fails. */
export function collectDerivedSignals(workspaceId: string, sinceIso: string): void {
  // Each collection has its own try, so a failure in one does not keep the other from running.
  try {
    collectEmptyRuns(workspaceId, sinceIso);
  } catch (err) {
    log.warn({ err, workspaceId }, 'run_no_output collection failed (non-fatal)');
  }
  try {
    collectPlaceholders(workspaceId);
  } catch (err) {
    log.warn({ err, workspaceId }, 'placeholder_doc collection failed (non-fatal)');
  }
}

/**
 * Looks for completed unattended runs since the given time whose output list is empty. For
 * ["report"] the lookup of items gives null and the list's own length, 1, counts. Missing or
 * invalid JSON counts as 0, and so does an object without items, so such runs are reported.
 */
function collectEmptyRuns(workspaceId: string, sinceIso: string): void {
  const { id: runId, agentId, agentName, playbookName, taskTitle, outputs } = workflowRuns;
  const runs = getDb()
    .select({ runId, agentId, agentName, playbookName, taskTitle })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.workspaceId, workspaceId),
        eq(workflowRuns.status, 'completed'),
        eq(workflowRuns.approvalPolicy, 'unattended'),
        gte(workflowRuns.startTime, sinceIso),
        // A run with a quality score keeps its list under `items`.
        sql`iif(json_valid(${outputs}), coalesce(json_array_length(${outputs}, '$.items'), json_array_length(${outputs})), 0) = 0`,
      ),
    )
    .all();
  for (const run of runs) {
    // Tests the playbook's and the agent's name together, so either is enough to skip the run.
    if (INBOX_WORK.test(`${run.playbookName} ${run.agentName}`)) continue;
    const question = `${run.playbookName || run.taskTitle || 'A scheduled workflow'} finished without producing anything.`;
    // The run id keeps later passes from recording the same run again, although they may collect
    // over the same period.
    storeGapSignal({ workspaceId, kind: 'run_no_output', question, runId: run.runId, agentId: run.agentId });
  }
}

const placeholderOf = cachedFromDocText(firstPlaceholder);

function collectPlaceholders(workspaceId: string): void {
  const { id, title, updatedAt, folder } = knowledgeDocs;
  // The text itself is not selected: placeholderOf gets along with the id, title and updatedAt.
  const docs = getDb()
    .select({ id, title, updatedAt })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), eq(folder, KNOWLEDGE_FOLDERS.context)))
    .all();
  for (const doc of docs) {
    const placeholder = placeholderOf(doc);
    if (!placeholder) continue;
    // The wording is what tells these signals apart, as they have neither run nor chat. Once the
    // first placeholder is filled in and another comes to the front, a new signal is stored.
    const question = `"${doc.title}" still has template placeholders: ${placeholder}`;
    // The excerpt holds the document's id here, not a passage of its text.
    storeGapSignal({ workspaceId, kind: 'placeholder_doc', question, excerpt: doc.id });
  }
}

/** The answers in chats of which something lasting was remembered since: whoever did that knew the answer too. */
export const keptAnswers = (workspaceId: string): Set<string> =>
  new Set(
    getDb()
      .select({ id: signals.id })
      .from(signals)
      .innerJoin(
        memoryItems,
        and(
          eq(memoryItems.workspaceId, signals.workspaceId),
          eq(memoryItems.sessionId, signals.sessionId),
          gte(memoryItems.createdAt, signals.createdAt),
        ),
      )
      .where(
        and(
          eq(signals.workspaceId, workspaceId),
          eq(signals.kind, 'ask_answered'),
          inArray(memoryItems.type, ['long_term', 'preference']),
        ),
      )
      .all()
      .map(({ id }) => id),
  );

/** The newest comes first. */
export const listOpenSignals = (workspaceId: string, limit = 80): GapSignal[] =>
  getDb()
    .select()
    .from(signals)
    .where(and(eq(signals.workspaceId, workspaceId), isNull(signals.consumedAt)))
    .orderBy(desc(signals.createdAt), desc(signals.id))
    .limit(limit)
    .all();

/**
 * Counts signals of every kind, consumed or not, because a question from this chat may already
 * have become a gap. A chat that raised nothing gives an empty list.
 */
export const workspacesAskedIn = (sessionId: string): string[] =>
  getDb()
    .selectDistinct({ workspaceId: signals.workspaceId })
    .from(signals)
    .where(eq(signals.sessionId, sessionId))
    .all()
    .map(({ workspaceId }) => workspaceId);

/**
 * In the order of storing, oldest first, unlike listOpenSignals. Signals join a gap only through
 * markSignalsConsumed.
 */
export const signalsOfGap = (workspaceId: string, gapId: string): GapSignal[] =>
  getDb()
    .select()
    .from(signals)
    .where(and(eq(signals.workspaceId, workspaceId), eq(signals.gapId, gapId)))
    .orderBy(sql`rowid`)
    .all();

/**
 * Takes the signals out of listOpenSignals for good. Those in the map are tied to their gap as its
 * evidence; the rest are consumed with a null gapId, which also replaces one set earlier.
 */
export function markSignalsConsumed(
  ids: readonly string[],
  gapIdBySignal: ReadonlyMap<string, string> = new Map(),
): void {
  // Taken once, so that all signals of a call carry the same time.
  const consumedAt = timestamp();
  for (const id of ids) {
    getDb()
      .update(signals)
      .set({ consumedAt, gapId: gapIdBySignal.get(id) ?? null })
      .where(eq(signals.id, id))
      .run();
  }
}
