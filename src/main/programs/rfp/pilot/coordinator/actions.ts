/** Holds the chosen action against its conversation and carries it out. A refusal throws and changes nothing. */
import { eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, rfpScans, timestamp } from '#main/db/index.ts';
import { insertRunCommand, readRun } from '#main/engine/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { PilotScanState } from '#shared/rfp/index.ts';
import { startRfpScan } from '../../scans/admission.ts';
import { messageMaterials } from '../inbound/materials.ts';
import { findTask, requirePilot, updatePilot } from '../pilotRows.ts';
import { markdownText } from '../sending/enqueueEmail.ts';
import { queueProposalTasks } from '../tasks/queueTasks.ts';
import { draftsKnownIn, latestDrafts } from '../tasks/knownDrafts.ts';
import { cancelObsoleteRuns, isActive, moveTask, openQuestion } from '../tasks/taskRows.ts';
import { tellFollowersOfFailure } from '../tasks/taskMail.ts';
import {
  actionRefs,
  refsIn,
  validateReplyBody,
  type ActionOf,
  type ConversationAction,
} from './actionContract.ts';
import type { ConversationContext } from './context.ts';
import { conversationOf, endTurn, findMessage } from './turnRows.ts';

const PROPOSAL_REPLY_CHARS = 50_000;
const MAX_RESUMED_INSTRUCTION_CHARS = 100_000;
const ALREADY_SEARCHING =
  "I'm already running a search for new RFP opportunities. I'll reply here with what it finds.";

type Kinds = ReadonlySet<ConversationAction['kind']>;
/**
 * What may still be chosen when the mail has no words of its owner, for example a bare forward:
 * these kinds send a reply and start, change or stop no work.
 */
const ANSWER_ONLY: Kinds = new Set([
  'answer_rfp_question',
  'compare_opportunities',
  'explain_capabilities',
  'conversational_reply',
  'ask_clarification',
] as const);
/**
 * These kinds state or write facts, so they must not go ahead when the knowledge lookup has
 * failed. Searching, resuming and cancelling do not depend on it.
 */
const NEEDS_KNOWLEDGE: Kinds = new Set([
  'answer_rfp_question',
  'compare_opportunities',
  'draft_proposal',
  'revise_proposal',
  'draft_proposals',
  'revise_proposals',
] as const);

/**
 * The scope is checked before anything is stored. Three kinds then have a function of their own;
 * of the rest, those without an instruction end the turn with a reply, and the others become
 * proposal tasks.
 */
export async function applyAction(context: ConversationContext, action: ConversationAction): Promise<void> {
  validateActionScope(context, action);
  if (context.projectKnowledge.receipt.status === 'error' && NEEDS_KNOWLEDGE.has(action.kind))
    throw new Error(
      'Project knowledge retrieval failed. Retry this email reply before answering or drafting.',
    );
  if (action.kind === 'resume_proposal') return resumeProposal(context, action);
  if (action.kind === 'cancel_proposals') return cancelProposals(context, action);
  if (action.kind === 'search_opportunities') return searchOpportunities(context, action);
  if (!('instruction' in action || 'requests' in action)) {
    // Answering and comparing have a required citations field, so an empty list throws in
    // citationLabels. The other three kinds have no such field and get no sources.
    const sources = 'citations' in action ? citationLabels(context, action.citations) : [];
    endTurn(context.turn, action, () => ({ text: validateReplyBody(action.body), sources }));
    return;
  }
  // Here citations are optional, unlike above: an empty list is not passed to citationLabels,
  // which would throw. A null or missing body leaves answer undefined, whatever was cited.
  const { body, citations = [] } = action;
  const answer = body
    ? {
        text: validateReplyBody(body),
        sources: citations.length > 0 ? citationLabels(context, citations) : [],
      }
    : undefined;
  // Just the drafting and revising kinds reach this line, so the prefix is enough to tell them
  // apart.
  const mode = action.kind.startsWith('draft') ? 'draft' : 'revise';
  // A single order has ref and instruction on the action itself, so the action can stand as a list
  // of one. The map below then takes just those two fields from it.
  const requests = 'requests' in action ? action.requests : [action];
  queueProposalTasks(
    context,
    action,
    requests.map(({ ref, instruction }) => ({ ref, instruction, mode })),
    answer,
  );
}

function validateActionScope(
  { message, snapshots, materials }: ConversationContext,
  action: ConversationAction,
): void {
  // Forwards and attachments are kept apart from the body, so text in them cannot order work by
  // itself: a blank body limits the choice to the kinds in ANSWER_ONLY.
  if (!message.body.trim() && !ANSWER_ONLY.has(action.kind))
    throw new Error(
      "Coordinator chose an action without a request in the owner's own words; forwarded or attached material can only be answered",
    );
  const allowed = snapshots.map(({ ref }) => ref);
  const refs = actionRefs(action);
  // For example, two requests for RFP-1 give a set of 1 against a list of 2, and the action is
  // refused before either is queued.
  if (new Set(refs).size < refs.length)
    throw new Error('Coordinator action repeated an opportunity reference');
  // The comparison is exact. The schema trims a reference but does not change its case, so "rfp-1"
  // is refused where the snapshot has "RFP-1".
  if (refs.some((ref) => !allowed.includes(ref)))
    throw new Error('Coordinator action referenced an opportunity outside this private conversation');
  // References that the reply text may name, which is wider than those it may act on. The owner's
  // own words count just for a clarification: asked about an unknown RFP-9, the reply may say that
  // it is not here, but a conversational reply that names it is refused.
  const mentionable = new Set([
    ...allowed,
    // A buyer may well call its own solicitation "RFP-2031".
    ...[
      ...materials.map(({ text }) => text),
      ...snapshots.flatMap(({ title, notice = '' }) => [title, notice]),
    ].flatMap(refsIn),
    ...(action.kind === 'ask_clarification' ? refsIn(message.body) : []),
  ]);
  if ('body' in action && refsIn(action.body ?? '').some((ref) => !mentionable.has(ref)))
    throw new Error('Coordinator reply mentioned an opportunity outside this private conversation');
}

/**
 * Each id must be one that the context offered. The label must match too, except for a material,
 * where the saved label silently replaces the model's. What is returned is the saved wording, once
 * per label, so two citations with the same label give one source.
 */
function citationLabels(context: ConversationContext, cited: ConversationContext['citations']): string[] {
  const labels = cited.map(({ id, label }) => {
    const saved = context.citations.find((citation) => citation.id === id);
    if (!saved || (saved.label !== label && !id.startsWith('material.')))
      throw new Error('Coordinator action cited evidence outside this private conversation');
    return saved.label;
  });
  if (labels.length === 0)
    throw new Error('Coordinator factual response requires at least one saved citation');
  return [...new Set(labels)];
}

function resumeProposal(context: ConversationContext, action: ActionOf<'resume_proposal'>): void {
  const { turn } = context;
  const { ref, answer } = action;
  // The reference is looked up among the conversation's latest drafts and the task row is then
  // read by id. If either is missing, the state test below fails and the action is refused.
  const known = latestDrafts(conversationOf(requirePilot(turn.pilotId), turn)).find((one) => one.ref === ref);
  const task = known && findTask(known.id);
  if (task?.state !== 'awaiting_reply')
    throw new Error(`Coordinator cannot resume ${ref} because it is not waiting for information`);
  const run = task.workflowRunId ? readRun(task.workflowRunId) : undefined;
  // Without a run that still holds an open question there is nothing to hand the answer to, so it
  // is queued as a revision with the answer as its instruction.
  const inputId = openQuestion(run)?.inputId;
  if (!run || !inputId)
    return queueProposalTasks(context, action, [{ ref, instruction: answer, mode: 'revise' }]);

  // The question and the answer are added to the instruction that the task already has, so it
  // grows with each round. The limit is checked before endTurn, while the task is still untouched.
  const instruction = `${task.instruction}\n\nPrevious question:\n${task.content ?? ''}\n\nUser reply:\n${answer}`;
  if (instruction.length > MAX_RESUMED_INSTRUCTION_CHARS)
    throw new Error('This reply exceeds the pilot context limit. Please shorten it.');
  const reply = ownerReplyForProposal(context, answer);
  // The task leaves awaiting_reply, loses its saved question and gets the command for its run, all
  // inside the callback that endTurn is given. The mail's id serves as the task's new inputId,
  // whereas the command and the engine use the id of the run's open question.
  const isClaimed = endTurn(turn, action, () => {
    const resumed = { inputId: turn.messageId, instruction, content: null, error: null };
    moveTask(task, ['awaiting_reply'], { state: 'preparing', ...resumed });
    // Stored with the claim: after a crash the task's driver hands it over.
    insertRunCommand({ runId: run.id, type: 'provide_input', payload: { inputId, answer: reply } });
    return { text: validateReplyBody(action.body) };
  });
  // The engine is told after the turn has been claimed; where the claim fails, the run gets no
  // input from here.
  if (isClaimed) executionEngine.provideInput(run.id, inputId, reply);
}

/** The mail itself, not the coordinator's account of it: it may be the solicitation. */
function ownerReplyForProposal({ turn }: ConversationContext, answer: string): string {
  // If the mail can no longer be found, the coordinator's wording of the answer is the best that
  // is left.
  const message = findMessage(turn.pilotId, turn.messageId);
  if (!message) return answer;
  const { forwarded, attachments, links = [] } = messageMaterials(message);
  const parts = [
    message.body.trim(),
    forwarded && `Forwarded email:\n${forwarded}`,
    ...attachments.map(({ filename, text }) => text && `Attachment: ${filename}\n${text}`),
    ...links.map(({ label, text }) => text && `Link: ${label}\n${text}`),
  ];
  // The owner's words come first, so the cut falls on the forward, the attachments or the links.
  // It can split a surrogate pair, which toWellFormed mends. If all parts are empty, the
  // coordinator's answer is used.
  return parts.filter(Boolean).join('\n\n').slice(0, PROPOSAL_REPLY_CHARS).toWellFormed() || answer;
}

function cancelProposals({ turn }: ConversationContext, action: ActionOf<'cancel_proposals'>): void {
  // Limited to drafts marked isOwn that are still active and named in the action; an id whose task
  // row is gone drops out.
  const active = draftsKnownIn(conversationOf(requirePilot(turn.pilotId), turn))
    .filter((draft) => draft.isOwn && isActive(draft) && action.refs.includes(draft.ref))
    .flatMap(({ id }) => findTask(id) ?? []);
  endTurn(turn, action, () => {
    for (const task of active) {
      moveTask(task, [task.state], { state: 'superseded' });
      tellFollowersOfFailure(turn.pilotId, task);
    }
    // Sent when not one of the references had active work, so that the model's confirmation is not
    // sent for a cancellation that never happened. One match is enough for the model's text.
    const nothing = `I don't see active proposal work for ${action.refs.join(' or ')} in this email thread.`;
    return { text: active.length > 0 ? validateReplyBody(action.body) : nothing };
  });
  // Done outside the callback and for the whole workspace, whatever endTurn returned.
  cancelObsoleteRuns(turn.workspaceId);
}

async function searchOpportunities(
  { turn }: ConversationContext,
  action: ActionOf<'search_opportunities'>,
): Promise<void> {
  const { pilotId, conversationId, messageId } = turn;
  const focus = action.focus || undefined;
  // Checked before the scan starts: an unusable reply must not leave a search running behind a
  // refused action.
  const body = validateReplyBody(action.body);
  const running = requirePilot(pilotId).scanState;
  // A search that the pilot already has is joined. startSearch may also come back with isNew
  // false, when the scan it asked for was already there.
  const { search, isNew } = running ? { search: running, isNew: false } : await startSearch(turn, focus);
  endTurn(turn, action, () => {
    // Read again, because the pilot's state may have changed while the scan was being started. The
    // search found above is used if none is stored.
    const state = requirePilot(pilotId).scanState ?? search;
    // An earlier entry for this same mail is taken out first, so a repeated turn leaves one origin
    // and not two.
    const others = (state.origins ?? []).filter((origin) => origin.messageId !== messageId);
    // A search that was running knows nothing of the focus, so its results must not be announced under it.
    const origin = { conversationId, messageId, ...(isNew && focus && { focus }) };
    updatePilot(pilotId, { scanState: { ...state, origins: [...others, origin] } });
    if (!isNew) return { text: ALREADY_SEARCHING };
    // The focus is spelled out unless the reply already has it, ignoring case: "Looking for
    // Bridges" needs no addition for the focus "bridges".
    const isUnsaid = focus && !body.toLowerCase().includes(focus.toLowerCase());
    return { text: isUnsaid ? `${body}\n\nWhat I'm searching for: ${markdownText(focus)}` : body };
  });
}

async function startSearch(
  { workspaceId, pilotId, messageId }: ConversationContext['turn'],
  focus: string | undefined,
) {
  const refusal = (reasons: string[]) => new Error(['No RFP search could start', ...reasons].join('; '));
  // Taken before the start, so that as a fallback for startedAt it is not later than the scan
  // itself.
  const now = timestamp();
  const options = { focus, requestKey: `rfp-email:${messageId}`, scheduledBy: `rfp-email:${pilotId}` };
  const { scanId, groupId, runIds, errors, isNew } = await startRfpScan(workspaceId, options).catch(
    (error: unknown) => {
      throw refusal([messageOf(error)]);
    },
  );
  // Errors alone do not refuse the search: if there is a scan id or at least one run, they are
  // kept in the scan state instead.
  if (!scanId && runIds.length === 0) throw refusal(errors);
  // What a scan that was already under way has filed so far belongs to its results.
  const scan = getDb()
    .select({ createdAt: rfpScans.createdAt })
    .from(rfpScans)
    .where(eq(rfpScans.id, groupId))
    .get();
  const search: PilotScanState = { groupId, errors, startedAt: scan?.createdAt ?? now, daily: false };
  return { search, isNew };
}
