/*
 * Fixes which teammate, model and runtime a room run uses, and checks later that this still holds.
 * captureRoomExecutionSelection refuses a bad choice with a ServiceError and returns a snapshot.
 * validateRoomExecutionSelection compares that snapshot with the run and the present state of the
 * room, and throws a plain error on any difference. The list for the composer applies the same
 * runtime rule, so it can show beforehand who would be refused.
 */
import { and, eq } from 'drizzle-orm';
import { agents, getDb, getSetting, type QueryBuilder, type workflowRuns } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { agentRuntimeSnapshotSchema, type AgentRuntimeSnapshot } from '#shared/rooms/index.ts';
import { selectableChatModels } from '#shared/schemas/modelCatalog.ts';
import { isModeSentinel } from '#shared/schemas/modelModes.ts';
import { ROOM_COORDINATOR_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { listProgramRoomAgentIds, programRoomIncludesAgent } from '../definitions/roomAgents.ts';
import { resolveProgramRoomRequestScope } from './executionScope.ts';

/**
 * Stands in for a teammate without a runtime configuration, both when a choice is captured and
 * when the choices are listed.
 */
const NATIVE_RUNTIME = { version: 1, backend: 'tavrin', revision: 0 } as const;

export interface RoomExecutionSelection {
  workspaceId: string;
  programId: string;
  agentId: string;
  modelOverride?: string | null | undefined;
  taskClass: AgentRuntimeSnapshot['taskClass'];
}

const activeAgent = (workspaceId: string, agentId: string, db: QueryBuilder = getDb()) =>
  db
    .select()
    .from(agents)
    .where(and(eq(agents.id, agentId), eq(agents.workspaceId, workspaceId), eq(agents.status, 'active')))
    .get();

/** Checks the chosen teammate and model, and freezes them for the run. */
export function captureRoomExecutionSelection(
  { workspaceId, programId, agentId, modelOverride, taskClass }: RoomExecutionSelection,
  db: QueryBuilder = getDb(),
): AgentRuntimeSnapshot {
  const agent = activeAgent(workspaceId, agentId, db);
  if (!agent || !programRoomIncludesAgent(workspaceId, programId, agentId)) {
    throw new ServiceError('BAD_REQUEST', 'Choose an active teammate from this room.');
  }
  const config = agent.runtimeConfig ?? NATIVE_RUNTIME;
  if (config.backend !== 'tavrin') {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'This teammate’s runtime is not yet available for room work.',
    );
  }
  // An empty or missing override passes, and so does a mode sentinel, which is not looked up among
  // the selectable models. Any other value must be the id of one of them.
  if (
    modelOverride &&
    !isModeSentinel(modelOverride) &&
    !selectableChatModels().some(({ id }) => id === modelOverride)
  ) {
    throw new ServiceError('BAD_REQUEST', 'Choose an available chat model for this teammate.');
  }
  // Empty strings become null here, so an override of '' is stored as null. The three levels of
  // model choice are kept apart, each with its value at the time of capture.
  return agentRuntimeSnapshotSchema.parse({
    version: 1,
    config,
    adapterVersion: 'tavrin-native-v1',
    actor: { id: agent.id, name: agent.name, avatar: agent.avatar },
    modelPolicy: {
      override: modelOverride || null,
      agentPreferredModel: agent.preferredModel || null,
      workspaceDefaultModel: getSetting(workspaceId, 'default_model') || null,
    },
    taskClass,
  });
}

/** A run never changes teammate, model or runtime between its acceptance and its execution. */
export function validateRoomExecutionSelection(
  run: Pick<typeof workflowRuns.$inferSelect, 'id' | 'workspaceId' | 'agentId' | 'model' | 'runtimeSnapshot'>,
): void {
  // A run without a snapshot has nothing to compare and passes.
  if (!run.runtimeSnapshot) return;
  const { actor, modelPolicy, config } = agentRuntimeSnapshotSchema.parse(run.runtimeSnapshot);
  const scope = resolveProgramRoomRequestScope(run.workspaceId, run.id);
  // The comparison is strict: when the snapshot's override is null, the run's model must be null
  // too, not an empty string.
  if (!scope || actor.id !== run.agentId || modelPolicy.override !== run.model) {
    throw new Error('Room execution selection does not match its durable request.');
  }
  if (config.backend !== 'tavrin') {
    throw new Error('The selected room runtime is unavailable; this run cannot switch runtimes.');
  }
  // The teammate may have been deactivated or taken out of the room since the snapshot was made,
  // so both are checked again.
  if (
    !activeAgent(run.workspaceId, run.agentId) ||
    !programRoomIncludesAgent(run.workspaceId, scope.programId, run.agentId)
  ) {
    throw new Error('The selected teammate is no longer active in this room.');
  }
}

/** The teammates that the composer offers. */
export function listRoomExecutionChoices(workspaceId: string, programId: string) {
  // Coordinators are left out by their id prefix, and ids without an active agent in the workspace
  // vanish in the flatMap.
  return listProgramRoomAgentIds(workspaceId, programId)
    .filter((id) => !id.startsWith(ROOM_COORDINATOR_ID_PREFIX))
    .flatMap((id) => activeAgent(workspaceId, id) ?? [])
    .map(({ id, name, avatar, role, runtimeConfig }) => {
      const { backend } = runtimeConfig ?? NATIVE_RUNTIME;
      // A teammate on another backend is still listed, marked as not available; capturing that
      // choice would be refused.
      return { id, name, avatar, role, backend, available: backend === 'tavrin' };
    });
}
