/*
 * Picks the model of a turn by trying one source after another: the private mark, the choice for
 * the turn, the agent's preference, the workspace's default and then the fallbacks. Stored
 * preferences count only if they can be routed, while a model chosen for the turn is taken as it
 * is. Besides answering, it may mark the task as private.
 */
import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb, getSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  hasOwnKey,
  isManagedRouteAvailable,
  isRoutable,
  resolveMode,
  resolveModelForTask,
  resolveStoredModelId,
} from '#main/models/index.ts';
import { isModeSentinel, TAVRIN_AUTO, TAVRIN_PRIVATE, type ModelMode } from '#shared/schemas/modelModes.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const log = createLogger('agent-runtime');

const LAST_RESORT = 'claude-sonnet-4-6';

/** The model of a turn. A mode that routes privately marks the task as private. */
export function resolveModelUnaliased(task: AgentTask): string {
  const useMode = (mode: ModelMode): string => {
    const resolved = resolveMode(mode);
    if (resolved.private) task.private = true;
    return resolved.model;
  };

  // Stands first, so a task once marked stays with the private mode whatever else it asks for.
  if (task.private) return resolveMode(TAVRIN_PRIVATE).model;
  // Tested before a plain override, or the name of the mode would be answered as if it were a
  // model.
  if (isModeSentinel(task.modelOverride)) return useMode(task.modelOverride);
  if (task.modelOverride) return task.modelOverride;

  const preferred = storedModel(agentPreference(task), "the agent's");
  if (preferred) return preferred;

  const workspaceDefault = defaultOfWorkspace(task);
  if (isModeSentinel(workspaceDefault)) {
    // Without a managed route a default mode is passed over, and the fallbacks below decide.
    if (isManagedRouteAvailable()) return useMode(workspaceDefault);
  } else {
    const model = storedModel(workspaceDefault, "the workspace's");
    if (model) return model;
  }

  // A key of the owner's for any of these three rules out the automatic mode here.
  if (!['anthropic', 'google', 'openai'].some(hasOwnKey) && isManagedRouteAvailable()) {
    return useMode(TAVRIN_AUTO);
  }
  return resolveModelForTask('run_default_fallback', { workspaceId: task.workspaceId }) ?? LAST_RESORT;
}

function storedModel(stored: string | null | undefined, whose: string): string | undefined {
  if (!stored) return undefined;
  const model = resolveStoredModelId(stored);
  if (isRoutable(model)) return model;
  log.debug({ model }, `No route to ${whose} preferred model — trying the next choice`);
  return undefined;
}

function agentPreference({ agentId, modelPolicySnapshot }: AgentTask): string | null | undefined {
  // A snapshot has the last word on the agent: if it names no model, the database is not asked.
  if (modelPolicySnapshot) return modelPolicySnapshot.agentPreferredModel;
  try {
    return getDb().select({ model: agents.preferredModel }).from(agents).where(eq(agents.id, agentId)).get()
      ?.model;
  } catch (err) {
    log.warn({ err, agentId }, "Could not read the agent's preferred model");
    return undefined;
  }
}

/**
 * Here a snapshot without a default does fall back to the stored setting.
 */
const defaultOfWorkspace = ({ workspaceId, modelPolicySnapshot }: AgentTask): string | null | undefined =>
  modelPolicySnapshot?.workspaceDefaultModel ??
  getSetting(workspaceId || DEFAULT_WORKSPACE_ID, 'default_model');
