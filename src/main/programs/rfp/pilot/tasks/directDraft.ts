/** One model step drafts a task, for a workspace whose proposal workflow cannot run. Nobody reviews it. */
import { and, eq, isNull } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, rfpEmailConversations as conversations, rfpEmailTasks as tasks } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { withinCompanyFacts } from '../../proposals/drafting/review.ts';
import { parseJson } from '../../proposals/drafting/stageModel.ts';
import { withOrder } from '../../proposals/request.ts';
import { conversationOf } from '../coordinator/turnRows.ts';
import { findTask, type Pilot, type ProposalTask } from '../pilotRows.ts';
import { markdownText } from '../sending/enqueueEmail.ts';
import { privateStep } from './privateScope.ts';
import {
  draftMail,
  failProposalTask,
  proposalDocument,
  sendDraftToFollowers,
  snapshotOfTask,
  taskHeading,
  tellAsker,
} from './taskMail.ts';
import { moveTask } from './taskRows.ts';
import { sourcesOf } from './taskSources.ts';

const log = createLogger('rfp-pilot');

/**
 * Attempts are counted when a draft starts, so an interrupted task goes back to the queue at 1 and
 * fails at 2.
 */
const MAX_ATTEMPTS = 2;
/** The pilot's cycle waits for it. */
const TIMEOUT_MS = 300_000;
const NO_PROPOSAL = 'No proposal was created. Use Retry draft to try again.';
const UNREVIEWED =
  "This draft has not had its usual independent review, because Tavrin's proposal workflow was changed and cannot run.";

/**
 * Trimming comes before the length check, so content of white space alone is refused.
 */
const AnswerSchema = z.object({ kind: z.enum(['question', 'proposal']), content: z.string().trim().min(1) });

/**
 * An answer that holds nothing but code fences is reported as empty, not as invalid. The parser's
 * own error is kept as the cause, while the message stays readable for the owner.
 */
function readAnswer(text: string): z.infer<typeof AnswerSchema> {
  if (!text.replace(/```(?:json)?/gi, '').trim())
    throw new Error(`The AI service returned an empty response. ${NO_PROPOSAL}`);
  try {
    return parseJson(text, AnswerSchema);
  } catch (cause) {
    throw new Error(`The AI service returned an incomplete or invalid response. ${NO_PROPOSAL}`, { cause });
  }
}

/**
 * The asker gets a fixed text that points to the saved task, and the error itself goes into the
 * failure record.
 */
const failDirectDraft = (pilotId: string, task: ProposalTask, error: string): void =>
  failProposalTask(pilotId, task, error || 'Draft failed', {
    key: `failed:${task.id}`,
    text: `I couldn't finish a usable ${task.opportunityRef} draft this time, so I didn't send a proposal. You can ask me to try again, or open the saved task in Tavrin to see the error. If the solicitation is long, pasting the key requirements here may help.`,
  });

/**
 * Claims a queued task, has the model answer once, and then stores the result and its mail
 * together. The answer is either a proposal, which goes out as a document, or a question, which
 * leaves the task waiting for a reply. Whatever fails after the claim ends in `failDirectDraft`.
 */
export async function draftPilotTasksLegacy(pilot: Pilot, task: ProposalTask): Promise<void> {
  const { id: pilotId, workspaceId, agentId, connectionId, principalId } = pilot;
  const { id: taskId, conversationId } = task;
  // The move works only from `queued`, so a task that was taken or changed meanwhile is left
  // alone. The attempt is counted before the model is called, so that a crash during the call
  // counts too.
  if (!moveTask(task, ['queued'], { state: 'preparing', attempts: task.attempts + 1 })) return;
  try {
    const conversation = conversationOf(pilot, task);
    const { title } = snapshotOfTask(conversation, task);
    const step = privateStep({
      pilotId,
      conversationId,
      taskId,
      workspaceId,
      agentId,
      connectionId,
      principalId,
    });
    // The signal aborts after 300,000 ms, which is five minutes. Meanwhile the caller keeps its
    // drafting flag, so no other draft starts.
    const answer = await agentRuntime.executeStep(step, AbortSignal.timeout(TIMEOUT_MS));
    const { kind, content: written } = readAnswer(answer.content);
    // A proposal is held against the company material and what the task itself states. A question
    // claims nothing, so it passes as written.
    const known = withOrder(conversation.companyMaterial, sourcesOf(task).stated);
    const content = kind === 'proposal' ? withinCompanyFacts(written, known) : written;
    // The document is built before the transaction, whose callback is synchronous and cannot wait.
    // From here on, an undefined document means that the answer was a question.
    const document = kind === 'proposal' ? await proposalDocument(content, title) : undefined;
    getDb().transaction(() => {
      // The model step takes long enough for the task to change, so it is read again. If it has
      // gone or is no longer `preparing`, nothing is stored or mailed; otherwise the fresh row
      // names those who follow it now.
      const current = findTask(taskId);
      if (
        !current ||
        !moveTask(task, ['preparing'], { state: document ? 'ready' : 'awaiting_reply', content })
      )
        return;
      const key = `task:${taskId}`;
      if (!document) return tellAsker(pilotId, current, { key, text: `${taskHeading(task)}\n\n${content}` });
      const { data, warnings } = document;
      const exportNote =
        warnings.length > 0 ? `\n\nA note about the export: ${markdownText(warnings.join('; '))}` : '';
      tellAsker(pilotId, current, { key, ...draftMail(task, data, UNREVIEWED + exportNote) });
      // Followers get the finished draft with the same remarks, but a question goes to the asker
      // alone.
      sendDraftToFollowers(pilotId, current, data, UNREVIEWED + exportNote);
    });
  } catch (error) {
    // An error inside the transaction also lands here, after its changes were rolled back, so the
    // task is still `preparing`.
    failDirectDraft(pilotId, task, messageOf(error));
  }
}

/** At the start. Tasks with a run are left to the engine and to their driver. */
export function recoverPilotTasks(): void {
  // A task in `preparing` without a run can only be a direct draft that was cut off, since a run's
  // id is written together with that state. The join adds the pilot's id, which the failure mail
  // needs.
  const interrupted = getDb()
    .select({ task: tasks, pilotId: conversations.pilotId })
    .from(tasks)
    .innerJoin(conversations, eq(conversations.id, tasks.conversationId))
    .where(and(eq(tasks.state, 'preparing'), isNull(tasks.workflowRunId)))
    .all();
  for (const { task, pilotId } of interrupted) {
    try {
      if (task.attempts < MAX_ATTEMPTS) moveTask(task, ['preparing'], { state: 'queued' });
      else
        failDirectDraft(
          pilotId,
          task,
          'Draft interrupted twice. Review the task and retry in pilot settings.',
        );
    } catch (err) {
      // One damaged task must not keep all pilots from starting, today and at every later start.
      log.error({ err, taskId: task.id }, 'An interrupted draft of the bid pilot could not be recovered');
    }
  }
}
