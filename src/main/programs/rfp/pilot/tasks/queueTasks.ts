/** A request for a draft becomes a task, or joins the one that somebody of the team has already asked for. */
import type { OpportunitySnapshot } from '#shared/rfp/index.ts';
import { proposalKnowledge } from '../../proposals/roomDrafts.ts';
import { proposalPackageOf } from '../../proposals/stageResults.ts';
import type { ConversationAction } from '../coordinator/actionContract.ts';
import type { ConversationContext } from '../coordinator/context.ts';
import { conversationOf, endTurn, findMessage } from '../coordinator/turnRows.ts';
import { draftStartedNote } from '../coordinator/wording.ts';
import { draftAttachments, draftsAhead, draftsStartedToday, teamDraft } from '../drafts.ts';
import {
  conversationRecipient,
  findTask,
  personLabel,
  requirePilot,
  type Pilot,
  type ProposalTask,
} from '../pilotRows.ts';
import { markdownText } from '../sending/enqueueEmail.ts';
import { listedNotes, sendDraftToFollowers } from './taskMail.ts';
import { draftsKnownIn, type KnownDraft } from './knownDrafts.ts';
import { addRevision, cancelObsoleteRuns, isActive, moveTask } from './taskRows.ts';
import { sourcesFor } from './taskSources.ts';

/** For each person. A draft is several model calls, and a mail can ask for ten. */
const MAX_DRAFTS_PER_DAY = 10;

interface TaskRequest {
  ref: string;
  instruction: string;
  mode: 'draft' | 'revise';
}

/**
 * Handles the requests in their order and makes one reply of their outcomes. A request that throws
 * ends the callback before there is a reply.
 */
export function queueProposalTasks(
  context: ConversationContext,
  action: ConversationAction,
  requests: readonly TaskRequest[],
  /** To a question that came with the order. */
  answer?: { text: string; sources: string[] },
): void {
  const { turn } = context;
  const pilot = requirePilot(turn.pilotId);
  const conversation = conversationOf(pilot, turn);
  endTurn(turn, action, () => {
    const outcomes = requests.map((request): { text: string; key?: string } => {
      const snapshot = conversation.snapshots.find(({ ref }) => ref === request.ref);
      if (!snapshot)
        throw new Error('Coordinator action referenced an opportunity outside this private conversation');
      // Read again for each request, so a reference that is named twice finds the task of its
      // first mention. The second then replaces the first and doesn't join a colleague's draft.
      const earlier = draftsKnownIn(conversation).filter(({ ref }) => ref === request.ref);
      // Who sends material of their own wants a draft from that.
      const mayJoin =
        request.mode === 'draft' &&
        !earlier.some(({ isOfThread }) => isOfThread) &&
        context.materials.length === 0;
      // Has to come before recordTask: a request that joins adds no task, and so takes nothing
      // from the person's daily number.
      const joined = mayJoin && joinTeamDraft(pilot, turn, snapshot);
      if (joined) return { text: joined };

      const task = recordTask(pilot, turn, snapshot, request, earlier);
      // Counted after the insert, so the new task is in it and one comes off: a count of 1 leaves
      // 0 ahead.
      const ahead = draftsAhead(pilot.id) - 1;
      // It starts in this pass: one mail says so, under the key of its acknowledgement.
      if (ahead === 0 && requests.length === 1)
        return { key: `accepted:${task.id}`, text: draftStartedNote(request.ref, request.mode === 'revise') };
      return {
        text: `The ${request.ref} ${request.mode === 'revise' ? 'revision' : 'draft'} is on my list.`,
      };
    });
    const withAnswer = (text: string) => [answer?.text, text].filter(Boolean).join('\n\n');
    const sources = answer?.sources ?? [];
    const [first] = outcomes;
    // Only a lone request that starts at once has a key. Joined and waiting ones go through the
    // general reply below.
    if (outcomes.length === 1 && first?.key) return { ...first, text: withAnswer(first.text), sources };
    const order = "I write one proposal at a time, the nearest deadline first, and I'll send each one here.";
    // With two new drafts and no others waiting, the count is 2: the mail gets a line for each and
    // then the sentence on the order. A lone request that joined a draft gets that sentence only
    // when more than one is ahead.
    const told = [...outcomes.map(({ text }) => text), ...(draftsAhead(pilot.id) > 1 ? [order] : [])];
    return { text: withAnswer(told.join('\n\n')), sources };
  });
  // Comes after the turn, since it looks for runs whose task is no longer active, and the tasks
  // replaced above are so only now.
  cancelObsoleteRuns(turn.workspaceId);
}

/** Gives what the asker is told, when there is a draft to share. */
function joinTeamDraft(
  pilot: Pilot,
  { conversationId, messageId: inputId }: ConversationContext['turn'],
  { id, ref }: OpportunitySnapshot,
): string | undefined {
  // Looked up by the opportunity's id, because another thread may call the same one by another
  // reference.
  const { task, conversation } = teamDraft(pilot.id, id) ?? {};
  // Nobody is made to wait for another person's answer.
  if (!task || !conversation || task.state === 'awaiting_reply') return undefined;
  const [document] = draftAttachments(task);
  // A finished draft without a document has nothing to send now and nothing to wait for, so the
  // request gets a task of its own.
  if (task.state === 'ready' && !document) return undefined;
  const followers = [...(task.followers ?? []), { conversationId, inputId }];
  // Writes the followers and leaves the state as it is. A draft that is still being written finds
  // this thread in the list when it is sent. A thread that already follows an active or ready
  // draft counts as isOfThread and doesn't get here, so it isn't added twice.
  moveTask(task, [task.state], { followers });
  if (document) {
    const notes = (task.workflowRunId && proposalPackageOf(task.workflowRunId)?.notes) || [];
    // The task was read before the update, so the new list is put in by hand. Without it this
    // thread would not get the document.
    sendDraftToFollowers(pilot.id, { ...task, followers }, document.data, listedNotes(notes));
  }
  const isOwn = conversation.recipient === conversationRecipient(conversationId);
  const who = isOwn ? 'You' : markdownText(personLabel(pilot, conversation.recipient));
  const when = document ? "I'm sending that draft here" : "I'll send that draft here when it's ready";
  return `${who} already asked for a draft of ${ref} in another thread, so ${when}. It was not written to this email's wishes: tell me what to change and I'll revise it.`;
}

/**
 * Everything that can refuse the request comes first: the missing draft, the daily limit and the
 * failed retrieval. Only then are older tasks replaced and the new one added, so a refusal here
 * has moved no task of this request.
 */
function recordTask(
  pilot: Pilot,
  { conversationId, messageId }: ConversationContext['turn'],
  snapshot: OpportunitySnapshot,
  { ref, instruction, mode }: TaskRequest,
  earlier: readonly KnownDraft[],
): ProposalTask {
  // The list is newest first. If revision 3 failed and revision 2 is ready, 2 is the one revised,
  // and the new task still becomes revision 4 when both are of this thread. With none active or
  // ready, the newest of any state is taken.
  const known =
    mode === 'revise'
      ? (earlier.find((draft) => isActive(draft) || draft.state === 'ready') ?? earlier[0])
      : undefined;
  // Fetched before the move to 'superseded' and not read again: sourcesFor needs the state it had,
  // to know a draft that was ready or a question that was open.
  const revised = known && findTask(known.id);
  if (mode === 'revise' && !revised) throw new Error(`${ref} has no proposal in this private conversation`);
  if (draftsStartedToday(pilot, conversationRecipient(conversationId)) >= MAX_DRAFTS_PER_DAY)
    throw new Error(
      `I can't start more than ${MAX_DRAFTS_PER_DAY} drafts a day for one person. Please ask for fewer, or again tomorrow.`,
    );
  const query = [snapshot.title, instruction, ...(snapshot.requirements ?? [])].join('\n');
  const knowledgeSnapshot = proposalKnowledge(pilot.workspaceId, pilot.agentId, query);
  if (knowledgeSnapshot.receipt.status === 'error')
    throw new Error(
      'Project knowledge retrieval failed. Retry this email reply before answering or drafting.',
    );

  // Replaces the person's own active drafts of this thread, and the revised one also when it is of
  // another thread. A ready draft stays ready, and a colleague's draft goes on.
  const replaced = earlier
    .filter((draft) => draft.isOwn && isActive(draft))
    .flatMap(({ id }) => findTask(id) ?? [])
    .filter((task) => task.conversationId === conversationId || task.id === revised?.id);
  for (const task of replaced) moveTask(task, [task.state], { state: 'superseded' });
  // What another person asked for stays in their thread.
  const wishes = known?.isOwn ? `${revised?.instruction}\n\nAsked since, and decisive:\n` : '';
  // Those who waited for a replaced draft wait for the new one. This thread is left out below, as
  // it now gets the draft as the asker.
  const followers = replaced.flatMap((task) => task.followers ?? []);
  const fields = {
    conversationId,
    inputId: messageId,
    opportunityRef: ref,
    opportunityId: snapshot.id,
    instruction: `${wishes}${instruction}`,
    knowledgeSnapshot,
    sourceEvidence: sourcesFor(findMessage(pilot.id, messageId), snapshot, revised),
    followers: followers.filter((follower) => follower.conversationId !== conversationId),
  };
  return addRevision(fields, revised);
}
