/*
 * Finds a room's reply, projects its recorded activity into a sketch, and offers or stores that
 * sketch as a scheduled playbook. Preview and save both start from the stored reply, so save does
 * not depend on what a preview returned. A failed check gives a refusal with its reason, before
 * anything is written. Save inserts the playbook row, then starts the verification with the row's
 * id, and returns while the schedule is still off.
 */
import { and, desc, eq } from 'drizzle-orm';
import { chatMessages, getDb, playbooks, timestamp } from '#main/db/index.ts';
import { compileSeedColumns } from '#main/plans/index.ts';
import { generateId } from '#shared/ids.ts';
import { CADENCE_CRON, type LearnedCadence, type RoomConversationSource } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { resolveRoomLeadAgentId } from '../definitions/roomAgents.ts';
import { agentExists, legacyRoomExecutorId, resolveProgramRoom } from '../definitions/roomBinding.ts';
import { resolveRoomConversationSource } from '../requests/conversationSource.ts';
import { buildPlan } from './buildPlan.ts';
import { cadenceHintFrom, describePlan } from './describePlan.ts';
import { projectSketch } from './sketch.ts';
import { verifyBeforeEnabling } from './verification.ts';

const MAX_TITLE = 120;
/**
 * Cuts the description alone; the instructions keep the whole paragraph.
 */
const MAX_DESCRIPTION = 2000;
/** With these a run that has read a mail could carry what stands in it to an address of the mail's choice. */
const WEB_TOOLS = ['web_search', 'fetch_web', 'fetch_linked_content', 'verify_records'];

/** A reply of a room. With neither a source nor a message, its latest. */
interface Reply {
  workspaceId: string;
  programId: string;
  /**
   * Ignored when source is given.
   */
  messageId?: string;
  source?: RoomConversationSource;
}

/**
 * The literal false lets callers narrow on ok before they touch the other fields.
 */
const refused = (reason: string) => ({ ok: false as const, reason });

const findRoomSessionId = (workspaceId: string, programId: string) =>
  resolveProgramRoom(workspaceId, programId)?.identity?.sessionId;

/**
 * The session and role conditions hold for a named message too, so an id from another room, or one
 * of a message that is not the assistant's, finds nothing. Without an id that condition is
 * undefined, drizzle leaves it out, and the newest reply is taken.
 */
function chatReply(sessionId: string, messageId: string | undefined): RoomConversationSource | undefined {
  const { id, role, createdAt } = chatMessages;
  const reply = getDb()
    .select({ id })
    .from(chatMessages)
    .where(
      and(
        eq(chatMessages.sessionId, sessionId),
        eq(role, 'assistant'),
        messageId ? eq(id, messageId) : undefined,
      ),
    )
    .orderBy(desc(createdAt))
    .limit(1)
    .get();
  return reply && { kind: 'chat_message', messageId: reply.id };
}

function loadTurn({ workspaceId, programId, messageId, source: named }: Reply) {
  const program = localProgramDefinition(workspaceId, programId);
  if (!program) return refused('Program not found.');
  const sessionId = findRoomSessionId(workspaceId, programId);
  if (!sessionId) return refused('This program has no room to learn from yet.');
  const source = named ?? chatReply(sessionId, messageId);
  if (!source)
    return refused(
      messageId ? 'That message was not found in this room.' : 'This room has no completed reply yet.',
    );
  // Throws for a source that belongs to another program, and the error passes through preview and
  // save to the caller.
  const { role, completed, trace, input, content, sourceKey } = resolveRoomConversationSource(
    workspaceId,
    programId,
    source,
  );
  if (role !== 'assistant' || !completed)
    return refused('Choose a successfully completed reply to learn from.');
  if (trace.length === 0) return refused('That reply has no recorded activity to learn from.');
  // messageId is set for chat replies alone; the output of a room run is known by its source.
  const origin = {
    messageId: source.kind === 'chat_message' ? source.messageId : undefined,
    source,
    sourceKey,
  };
  return { ok: true as const, program, sessionId, origin, ask: input, trace, replyText: content };
}

function learn(reply: Reply) {
  const turn = loadTurn(reply);
  if (!turn.ok) return turn;
  const sketch = projectSketch({ ...turn, provenance: { programId: reply.programId, ...turn.origin } });
  const { skipReason, thin, thinReason = 'This looks like a one-off lookup, not a repeatable job.' } = sketch;
  // A skip reason outranks thinness, so a turn that has both reports the skip.
  if (!skipReason && !thin) return { ...turn, sketch };
  const decision = skipReason ? ('skip' as const) : ('thin' as const);
  // Carries the origin even when refusing, so that a caller can tell which reply was judged.
  return { ...refused(skipReason ?? thinReason), decision, ...turn.origin };
}

/** What the reply would be as a workflow, or why it is none. */
export function previewWorkflowFromMessage(reply: Reply) {
  const learned = learn(reply);
  if (!learned.ok) return learned;
  const { sketch, program, origin } = learned;
  const { headline, steps } = describePlan(sketch, { programName: program.name });
  const offer = { headline, steps, signature: sketch.signature, suggestedCadence: cadenceHintFrom(sketch) };
  return { ok: true as const, decision: 'offer' as const, ...origin, ...offer };
}

/** Stores it with its schedule off, and starts the rehearsal that can turn it on. */
export function saveWorkflowFromMessage({ cadence, ...reply }: Reply & { cadence: LearnedCadence }) {
  const learned = learn(reply);
  // Passes on the reason alone, without the decision and origin that preview returns.
  if (!learned.ok) return refused(learned.reason);
  const { workspaceId, programId } = reply;
  const { sketch, program, sessionId } = learned;
  // Falls back to the legacy executor id when the room has no lead. The check below refuses if no
  // such agent exists, so a playbook is not stored with an agent that cannot run it.
  const agentId =
    resolveRoomLeadAgentId(workspaceId, programId) ?? legacyRoomExecutorId(workspaceId, programId);
  if (!agentExists(workspaceId, agentId))
    return refused('This program has no room agent yet — open the room once, then try again.');

  const { cron, humanLabel } = CADENCE_CRON[cadence];
  const programName = program.name;
  const { headline, paragraph } = describePlan(sketch, { cadence: humanLabel, programName });
  // The ellipsis has to go before the cut, while it still stands at the end where the pattern
  // looks for it.
  const title = headline.replace(/…$/, '').trim().slice(0, MAX_TITLE);
  // The zone of the machine that saves. The plan's cadence and the trigger share it, so both mean
  // the same hour.
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const { semanticPlan, requirements } = buildPlan({
    sketch,
    programId,
    programName,
    title,
    cadence: { kind: 'schedule', cron, timezone, humanLabel },
  });
  const now = timestamp();
  const compiled = compileSeedColumns({ semanticPlan, requirements, name: title, workspaceId, nowIso: now });
  const playbookId = generateId();
  const description = `Learned from a room turn on ${new Date(now).toLocaleDateString()}. ${paragraph}`;
  // A null compiled spreads to nothing, so the row is stored even then, with the paragraph as its
  // instructions. The trigger starts disabled and marked as pending, with the first attempt
  // already counted. Both dates stand after the spread, so compiled columns cannot replace them.
  getDb()
    .insert(playbooks)
    .values({
      id: playbookId,
      workspaceId,
      // The room lists it by this, and holds it while paused.
      programId,
      name: title,
      description: description.slice(0, MAX_DESCRIPTION),
      category: 'ops',
      instructions: paragraph,
      defaultAgentId: agentId,
      taskConfig: { kind: 'playbook', inputs: { roomWorkflow: true } },
      // Nobody watches it. What was done without the web is repeated without it.
      forbiddenTools: sketch.ops.some(({ tool }) => WEB_TOOLS.includes(tool?.name ?? '')) ? null : WEB_TOOLS,
      trigger: {
        type: 'schedule',
        enabled: false,
        schedule: cron,
        timezone,
        pendingVerification: true,
        verifyAttempts: 1,
      },
      semanticPlanSnapshotJson: semanticPlan,
      requirementsSnapshotJson: requirements,
      ...compiled,
      createdAt: now,
      lastModified: now,
    })
    .run();
  // Must follow the insert, since it is given the playbook's id rather than its row. The rehearsal
  // goes on after this function has returned.
  verifyBeforeEnabling({ playbookId, workspaceId, sessionId, title });
  const groundedCleanly = compiled !== null;
  return {
    ok: true as const,
    playbookId,
    name: title,
    humanCadence: humanLabel,
    groundedCleanly,
    verifying: true,
  };
}
