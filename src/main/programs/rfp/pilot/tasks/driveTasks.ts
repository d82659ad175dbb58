/** Starts the proposal run of a task and follows it. A task's state and its mail are written together. */
import { inArray } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, rfpEmailTasks as tasks } from '#main/db/index.ts';
import { AUTH_PAUSE_REASON, pendingAnswer, readRun } from '#main/engine/index.ts';
import { ChannelKnowledgeSnapshotSchema } from '#main/knowledge/index.ts';
import { signInRequired } from '#main/models/index.ts';
import { ensureRfpProposalPlaybook } from '#main/plans/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { messageOf } from '#shared/messageOf.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { admitRfpProposalRun, admittedRun } from '../../proposals/admission.ts';
import { MAX_TEMPLATE_CHARS, withOrder, type ProposalRequestInput } from '../../proposals/request.ts';
import { requirementsOf } from '../../proposals/roomDrafts.ts';
import { companyMaterialOf } from '../../proposals/sources/companyMaterial.ts';
import { proposalPackageOf } from '../../proposals/stageResults.ts';
import { conversationOf } from '../coordinator/turnRows.ts';
import { draftStartedNote } from '../coordinator/wording.ts';
import { listTasks } from '../drafts.ts';
import {
  findConversation,
  findPilot,
  findTask,
  isRunning,
  type Conversation,
  type Pilot,
  type ProposalTask,
} from '../pilotRows.ts';
import { markdownText } from '../sending/enqueueEmail.ts';
import { draftPilotTasksLegacy } from './directDraft.ts';
import {
  draftMail,
  failProposalTask,
  listedNotes,
  proposalDocument,
  sendDraftToFollowers,
  snapshotOfTask,
  taskHeading,
  tellAsker,
} from './taskMail.ts';
import { ACTIVE_STATES, cancelObsoleteRuns, moveTask, openQuestion, requestIdOf } from './taskRows.ts';
import { sourcesOf } from './taskSources.ts';

/** Of a long history of wishes the newest are kept. */
const INSTRUCTION_CHARS = 19_000;
const REVISING =
  'This is a revision. The template is the earlier draft: keep its sections and wording, except for what is asked here.';

/**
 * One flag serves all pilots, so a single pass runs at a time in this process. A call during a
 * pass is dropped, not queued, and its tasks wait for a later call.
 */
let isDrafting = false;

/**
 * The list supplies the ids and each task is then read in full. One that has gone meanwhile drops
 * out.
 */
const openTasks = (pilotId: string): ProposalTask[] =>
  listTasks(pilotId, inArray(tasks.state, ACTIVE_STATES)).flatMap(({ id }) => findTask(id) ?? []);

export async function draftPilotTasks(pilotId: string): Promise<void> {
  const pilot = findPilot(pilotId);
  if (isDrafting || !isRunning(pilot)) return;
  isDrafting = true;
  try {
    await driveSharedProposalTasks(pilot);
  } finally {
    // Without this, one failed pass would block drafting for every pilot until a restart.
    isDrafting = false;
  }
}

/**
 * First follows every task that has a run, then starts at most one queued task, and only if no
 * other is at work.
 */
async function driveSharedProposalTasks(pilot: Pilot): Promise<void> {
  // A failure is recorded on its own task, so the loop goes on with the others.
  const advance = (task: ProposalTask) =>
    advanceProposalTask(pilot, task).catch((error: unknown) =>
      failProposalTask(pilot.id, task, messageOf(error)),
    );
  for (const task of openTasks(pilot.id))
    if (task.workflowRunId || runAdmittedFor(pilot, task)) await advance(task);
  cancelObsoleteRuns(pilot.workspaceId);

  // The tasks are read again because the loop above may have finished, failed or paused some of
  // them.
  const open = openTasks(pilot.id);
  // While a sign-in is needed, queued tasks simply stay queued instead of failing one after
  // another.
  if (open.some(isAtWork) || signInRequired()) return;
  // A missing or unreadable deadline becomes the largest safe integer, so such a task comes last.
  // Of three tasks due in nine days, at no known time and in two days, the one due in two days is
  // taken first. Equal deadlines keep the order of the list.
  const closesAt = ({ conversationId, opportunityRef }: ProposalTask) => {
    const snapshot = findConversation(pilot.id, conversationId)?.snapshots.find(
      ({ ref }) => ref === opportunityRef,
    );
    return Date.parse(snapshot?.deadline ?? '') || Number.MAX_SAFE_INTEGER;
  };
  const [next] = open.filter(({ state }) => state === 'queued').toSorted((a, b) => closesAt(a) - closesAt(b));
  if (next) await (hasProposalWorkflow(pilot) ? advance(next) : draftPilotTasksLegacy(pilot, next));
}

/** A draft that the owner has paused holds up no other. One that the budget has paused does: so it would the next. */
function isAtWork({ state, workflowRunId }: ProposalTask): boolean {
  // A `preparing` task without a run is a direct draft and counts as at work. Of the paused runs,
  // only one without an error is passed over.
  const run = workflowRunId ? readRun(workflowRunId) : undefined;
  return state === 'preparing' && !(run?.status === 'paused' && !run.error);
}

/** The owner may have edited it, which somebody who only has mail cannot put right. */
function hasProposalWorkflow({ workspaceId, agentId }: Pilot): boolean {
  // A playbook that cannot be provided is no failure of the task: the caller then drafts it
  // directly.
  try {
    return Boolean(ensureRfpProposalPlaybook(workspaceId, agentId));
  } catch {
    return false;
  }
}

/**
 * The same key serves to admit a run and to find it again. If the two differed, a restart would
 * admit a second run for the same task.
 */
const requestKey = ({ workspaceId }: Pilot, task: ProposalTask) => ({
  workspaceId,
  requestId: requestIdOf(task),
  opportunityId: task.opportunityId ?? task.opportunityRef,
});

/** A crash may have come between the run's admission and the task's learning of it. */
const runAdmittedFor = (pilot: Pilot, task: ProposalTask) => admittedRun(requestKey(pilot, task), 'email');

function proposalRequest(pilot: Pilot, conversation: Conversation, task: ProposalTask): ProposalRequestInput {
  const { id, title, url = null } = snapshotOfTask(conversation, task);
  const { solicitation, earlierDraft, stated } = sourcesOf(task);
  // The end of the text is kept: of 25,000 characters the first 6,000 go. The cut may split a
  // surrogate pair, and `toWellFormed` replaces the half that is left.
  const wishes = task.instruction.slice(-INSTRUCTION_CHARS).toWellFormed();
  // Empty parts are turned into null or left out, and a knowledge snapshot that does not fit its
  // schema is dropped instead of failing the request.
  return {
    ...requestKey(pilot, task),
    agentId: pilot.agentId,
    origin: { kind: 'email' },
    instruction: earlierDraft ? `${REVISING}\n\n${wishes}` : wishes,
    solicitation: { title, url, inlineText: solicitation || null },
    requirements: requirementsOf(id),
    companyMaterial: withOrder(
      [conversation.companyMaterial, companyMaterialOf(pilot.workspaceId, stated)]
        .filter(Boolean)
        .join('\n\n'),
      stated,
    ),
    // As a template it proves no fact, so nothing that a first draft made up becomes one.
    template: (earlierDraft || conversation.template).slice(0, MAX_TEMPLATE_CHARS).toWellFormed(),
    knowledgeSnapshot: ChannelKnowledgeSnapshotSchema.safeParse(task.knowledgeSnapshot).data,
  };
}

/**
 * Gives the task a run and starts it, or follows the one it has. The order of steps lets a crash
 * at any point be made good by the next pass, which finds the admitted run by its key.
 */
async function advanceProposalTask(pilot: Pilot, task: ProposalTask): Promise<void> {
  const conversation = conversationOf(pilot, task);
  if (task.workflowRunId) return followRun(pilot, task, task.workflowRunId);
  // A run that was already admitted is taken up again. A new one is admitted but not yet started,
  // so that it does no work before the task knows its id.
  const { runId, status } =
    runAdmittedFor(pilot, task) ??
    (await admitRfpProposalRun(proposalRequest(pilot, conversation, task), { deferExecution: true }));
  // The task's state, its run id and the note to the asker are written together, so the asker
  // hears of the start only if the task really has the run.
  const isStarted = getDb().transaction(() => {
    if (!moveTask(task, ['queued'], { state: 'preparing', workflowRunId: runId })) return false;
    const text = draftStartedNote(task.opportunityRef, sourcesOf(task).earlierDraft !== '');
    tellAsker(pilot.id, task, { key: `accepted:${task.id}`, text });
    return true;
  });
  // The task may have left `queued` while the admission was awaited; its run is then of no use and
  // is cancelled. A run found in any status but `queued` has already been started, so it is
  // followed.
  if (!isStarted) executionEngine.cancelRun(runId);
  else if (status === 'queued') executionEngine.startRun(runId);
  else await followRun(pilot, task, runId);
}

/**
 * Takes one look at the run and does what its status asks for; the next pass looks again. Errors
 * thrown here reach the caller, which fails the task with their message.
 */
async function followRun(pilot: Pilot, task: ProposalTask, runId: string): Promise<void> {
  const run = readRun(runId);
  if (!run) throw new Error('The proposal run no longer exists.');
  // Completion is handled first, because any final status that reaches the next line is treated as
  // a failure.
  if (run.status === 'completed') return deliver(pilot, task, runId);
  if (isFinalRunStatus(run.status)) throw new Error(run.error || `The proposal run was ${run.status}.`);

  const question = openQuestion(run);
  if (question) {
    // An answer that already waits is handed to the run, and no mail is written.
    const answer = textOf(pendingAnswer(runId, question.inputId)?.payload?.answer);
    if (answer) return void executionEngine.provideInput(runId, question.inputId, answer);
    // The state and the mail are written together. The key holds the input's id, so each further
    // question of the same run has a mail of its own.
    return getDb().transaction(() => {
      moveTask(task, ACTIVE_STATES, { state: 'awaiting_reply', content: question.text });
      const text = `${taskHeading(task)}\n\n${markdownText(question.text)}`;
      tellAsker(pilot.id, task, { key: `workflow-question:${task.id}:${question.inputId}`, text });
    });
  }
  // The question may have been answered in the window.
  moveTask(task, ['awaiting_reply'], { state: 'preparing', content: null });
  // Only a pause for a missing sign-in is lifted here, and only once the sign-in is back. Runs
  // paused for other reasons stay paused.
  if (run.status === 'paused' && run.error === AUTH_PAUSE_REASON && !signInRequired())
    executionEngine.resumeRun(runId);
  if (run.status !== 'interrupted') return;
  // The engine has left it to the owner, who is not at the window; meanwhile it would hold up every other draft.
  if (task.attempts > 0)
    throw new Error('Draft interrupted twice. Review the task and retry in pilot settings.');
  // For a task with a run, `attempts` counts interruptions: the first raises it from 0 to 1 and
  // resumes the run, the second fails the task above. It is written before the resume, so a crash
  // in between still counts.
  moveTask(task, ACTIVE_STATES, { attempts: 1 });
  executionEngine.resumeRun(runId);
}

/**
 * Takes only the id from the task it is given, because that row may be out of date once the
 * document is built.
 */
async function deliver(pilot: Pilot, { id }: ProposalTask, runId: string): Promise<void> {
  const proposal = proposalPackageOf(runId);
  if (!proposal) throw new Error('The proposal run ended without a document.');
  // Building the document has to be awaited, so it comes before the synchronous transaction.
  const { data } = await proposalDocument(proposal.markdown, proposal.title);
  getDb().transaction(() => {
    const task = findTask(id);
    if (!task || !moveTask(task, ACTIVE_STATES, { state: 'ready', content: proposal.markdown, error: null }))
      return;
    // The set drops a remark that is both a limitation of the sources and a note of the proposal,
    // so it is listed once.
    const remarks = listedNotes([...new Set([...sourcesOf(task).limitations, ...proposal.notes])]);
    tellAsker(pilot.id, task, {
      key: `workflow-package:${id}:${task.conversationId}`,
      ...draftMail(task, data, remarks),
    });
    // The followers come from the row read in this transaction, so somebody who joined during the
    // run gets the draft too.
    sendDraftToFollowers(pilot.id, task, data, remarks);
  });
}
