/*
 * Turns a stored run and its prepared playbook into the single task object that the agent runtime
 * receives. What is denied, what is pinned and what the run is bound to are worked out first, and
 * then spread into one literal. There a later key replaces an earlier one, so the order is a
 * precedence: the playbook's allowed tools give way to those pinned for a reply, and these to what
 * a room's request brings. A part that does not apply is left off the task and not set to an empty
 * value.
 */
import { eq } from 'drizzle-orm';
import type { AgentTask, ModelPolicySnapshot, RoomScope } from '#main/contracts/agents.ts';
import { agents, getDb } from '#main/db/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { roomInputsOf } from '#shared/rooms/roomRunInputs.ts';
import { isSourceLink } from '#shared/schemas/sourceLink.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS, SideEffectTypeSchema } from '#shared/schemas/toolContract.ts';
import { toolsOfLastLook } from '../briefing/toolsOfLastLook.ts';
import type { EngineContext } from '../EngineContext.ts';
import { resolveBoundPageContext } from '../results/resolveBoundPageContext.ts';
import { isStartedByHand, mayWait } from '../presence.ts';
import type { RunRow } from '../runs.ts';
import { mayNotAct } from './awaitStepApproval.ts';
import { toolsNamedBy, type PreparedPlaybook } from './preparedPlaybook.ts';
import { runBudget } from './runBudget.ts';

/** What every reply may need besides the mailbox or channel that it goes to. */
const REPLY_TOOLS = ['ask_user', 'request_review', 'search_workspace', 'read_artifact', 'summarize_output'];

/** What a run's step hands to the agent runtime, apart from the message and its history. */
export type StepTask = AgentTask & { runId: string; stepId: string; secretsAccessed: Map<string, string> };

/**
 * Reads the agent's row and the engine's state at the moment of the call, so a task describes the
 * run as it stands when its step begins.
 */
export function buildStepTask(
  { engine }: EngineContext,
  run: RunRow,
  stepId: string,
  playbook: PreparedPlaybook,
  roomScope: RoomScope | null,
): StepTask {
  const { taskConfig } = playbook;
  // It was learned from finding and reporting, and no standing approval makes it more.
  const isRoomWorkflow = run.inputs.roomRequestKind === 'workflow';
  // A plan forbids tools by their names or by what they do.
  const forbidden = playbook.planData?.forbiddenActions ?? [];
  // A forbidden action goes in here whether it names a tool or a kind of side effect; the kinds
  // are picked out once more below. `forbiddenTools` ['a'] with `forbiddenActions` ['b'] gives
  // ['a', 'b'].
  const deniedTools = [...(playbook.forbiddenTools ?? []), ...forbidden];
  // An effect that is both consequential and forbidden by the plan is listed twice. Entries of the
  // plan that are no option of the schema add nothing here.
  const deniedSideEffects = [
    ...(mayNotAct(run, playbook) || isRoomWorkflow ? CONSEQUENTIAL_SIDE_EFFECTS : []),
    ...SideEffectTypeSchema.options.filter((effect) => forbidden.includes(effect)),
  ];
  // Without a row, the agent's skills, permissions and tools are missing from the task, while a
  // row without skills gives an empty list.
  const agent = getDb().select().from(agents).where(eq(agents.id, run.agentId)).get();
  // Being set also makes the run not open, which turns off the last look and the research mode.
  const pinnedTools = pinToolsForDraftReply(run.inputs);
  const stagingTarget = deriveStagingTarget(playbook);
  // A room, a reply and a compiled plan say themselves what to look at.
  const isOpen = !roomScope && !pinnedTools && !playbook.planData?.steps.length;
  const lastLook = isOpen ? toolsOfLastLook(run) : undefined;
  const skillRefs = taskConfig?.skillIds?.map((id) => ({ type: 'skill', id }));
  // The snapshot is stored data, so it is passed on only when it is a record; its fields are not
  // checked.
  const modelPolicy = run.runtimeSnapshot?.modelPolicy;
  const { pageContext } = resolveBoundPageContext({
    runInputs: run.inputs,
    runWorkspaceId: run.workspaceId,
  });
  // Spreading false, undefined or an empty string adds no key, which is what lets each condition
  // below stand in the literal. Moving a spread that sets `allowedToolNames` or `contextRefs`
  // changes which one wins.
  return {
    type: 'playbook-step',
    mode: 'action',
    workspaceId: run.workspaceId,
    agentId: run.agentId,
    runId: run.id,
    stepId,
    currentStepIndex: 0,
    runMode: run.mode ?? 'normal',
    unattended: !mayWait(run),
    startedByItself: !isStartedByHand(run),
    runInputs: run.inputs,
    secretsAccessed: new Map(),
    autoApproveTools: engine.isToolAutoApprovedForRun(run.id),
    auditAsTerminal: true,
    ...(run.playbookId && { playbookId: run.playbookId }),
    ...(run.parentRunId && { parentRunId: run.parentRunId }),
    ...(run.model && { modelOverride: run.model }),
    ...(isRecord(modelPolicy) && { modelPolicySnapshot: modelPolicy as ModelPolicySnapshot }),
    ...(agent && {
      enabledSkills: agent.enabledSkills ?? [],
      agentPermissions: agent.permissions,
      agentToolWhitelist: agent.tools,
    }),
    ...(agent?.agentType === 'research' && isOpen && { researchMode: true }),
    runBudget: runBudget(run, stepId),
    ...(deniedTools.length > 0 && { agentToolDenylist: deniedTools }),
    ...(skillRefs && { contextRefs: skillRefs }),
    ...(deniedSideEffects.length > 0 && { deniedSideEffects }),
    ...(taskConfig?.readOnly && { readOnly: true }),
    ...(taskConfig?.autoApprovedToolNames && { autoApprovedToolNames: taskConfig.autoApprovedToolNames }),
    ...(taskConfig?.allowedToolNames && { allowedToolNames: taskConfig.allowedToolNames }),
    ...(taskConfig?.excludeContextIds && { excludeContextIds: taskConfig.excludeContextIds }),
    ...(pinnedTools && { allowedToolNames: pinnedTools }),
    requiredToolNames: toolsNamedBy(playbook),
    ...(lastLook && { toolsOfLastLook: lastLook }),
    ...(stagingTarget && { stagingTarget }),
    ...(pageContext && { pageContext }),
    ...(playbook.planData && {
      compiledSteps: playbook.planData.steps,
      planIdentity: { planId: playbook.planData.id, planVersion: playbook.planData.version },
    }),
    ...(roomScope && askedOfRoom(run, roomScope, skillRefs)),
    ...(run.inputs.roomBackground ? { roomBackground: true } : {}),
  };
}

/** The only tools of a run that drafts a reply to a message; undefined for every other run. */
export function pinToolsForDraftReply(runInputs: Record<string, unknown>): string[] | undefined {
  const { replyContext, replyTools } = runInputs;
  // Both must be there. A reply context without its tools pins nothing, and the run keeps the
  // tools of its playbook.
  if (!isSourceLink(replyContext) || !isRecord(replyTools)) return undefined;
  // A draft needs somewhere to go, so without a tool for sending there is no pinning at all,
  // whereas the one for reading may be missing.
  const send = textOf(replyTools.send);
  if (!send) return undefined;
  const read = textOf(replyTools.read);
  // The set keeps a name once when a reply tool is among the general ones already. With a send and
  // a read tool of their own names the list has seven entries, without the read tool six.
  return [...new Set([...REPLY_TOOLS, send, ...(read ? [read] : [])])];
}

/** The collection that fetched lists belong to, and the field that identifies a record. */
function deriveStagingTarget(
  playbook: Record<string, unknown> | null | undefined,
): { collection: string; identityField?: string } | undefined {
  // The snapshot is untyped JSON, so each level is tested before it is entered, and a gap at any
  // of them ends in undefined.
  const requirements = playbook?.requirementsSnapshotJson;
  const entity = isRecord(requirements) ? requirements.entity : undefined;
  if (!isRecord(entity)) return undefined;
  const collection = textOf(entity.collectionName);
  if (!collection) return undefined;
  const identityField = textOf(entity.identityHint);
  // An entity with `collectionName` 'bids' and `identityHint` 'title' gives { collection: 'bids',
  // identityField: 'title' }; without the hint the second key is absent.
  return identityField ? { collection, identityField } : { collection };
}

/** What the request of a room says about its turn. */
function askedOfRoom(
  run: RunRow,
  roomScope: RoomScope,
  skillRefs: AgentTask['contextRefs'] = [],
): Partial<AgentTask> {
  const {
    roomRequestKind,
    contextRefs = [],
    roomArtifactTarget,
    roomRequiredReview,
    roomBackground,
    roomResponsibilityAllowedTools,
  } = roomInputsOf(run);
  // Added as a context reference too, so that the agent is given the document which the request is
  // about.
  const document = roomArtifactTarget ? [{ type: 'artifact', id: roomArtifactTarget.id }] : [];
  // This object is spread over a task that has its `contextRefs` from the skills already. They are
  // put in again here, or the room's references would replace them.
  return {
    roomScope,
    contextRefs: [...skillRefs, ...contextRefs, ...document],
    ...(roomScope.sessionId && { sessionId: roomScope.sessionId }),
    ...(roomRequestKind && { roomRequestKind }),
    ...(roomRequiredReview && { requiredReview: roomRequiredReview }),
    // A job has the tools that the owner accepted for it, whichever teammate does it.
    ...(roomResponsibilityAllowedTools && {
      allowedToolNames: roomResponsibilityAllowedTools,
      agentToolWhitelist: [],
      agentPermissions: [],
    }),
    ...(roomBackground?.allowedTools && { allowedToolNames: roomBackground.allowedTools }),
  };
}
