import type { AgentTask } from '#main/contracts/agents.ts';
import type { agents } from '#main/db/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { evaluatePermission, toolRegistry } from '#main/tools/index.ts';
import { type ContextRef } from '#main/lib/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { toolDenier } from '../../desk/toolDenier.ts';
import { mergeProgramMaterialRefs, mergeRoomMaterialRefs } from '../materialRefs.ts';
import { withoutNotes } from '../notes.ts';
import type { Reason } from './choose.ts';

export type AgentRow = typeof agents.$inferSelect;

/** What one prompt is built for. */
export interface PromptRequest {
  task: AgentTask;
  /** Null for the built-in assistant. */
  agent: AgentRow | null;
  message: string;
  /** What the turn is about, for searches. */
  query: string;
  /** What was said last, by which a short message is understood. */
  before: string;
  refs: ContextRef[];
  /**
   * "lazy": what only matches the turn is named, and the agent reads it on demand. "full": everything is put into
   * the prompt, for agents that cannot read anything.
   */
  loading: 'lazy' | 'full';
  /** Whether the owner left it in; neither a search nor a link may bring a room what is not for it. */
  mayUse(entityType: string, thing: { id: string; why: Reason }): boolean;
}

export function promptRequest(task: AgentTask, agent: AgentRow | null, message: string): PromptRequest {
  const { workspaceId, roomScope, excludeContextIds = [] } = task;
  const access = roomScope && programRooms.getProgramRoomAccessSet(workspaceId, roomScope);
  return {
    task,
    agent,
    message,
    query: (task.retrievalQuery ?? message).trim(),
    before: saidLast((task.conversationHistory ?? []) as LlmMessage[]),
    refs: mergeRoomMaterialRefs(workspaceId, roomScope?.programId, mergeProgramMaterialRefs(task)),
    loading: canReadOnDemand(task) ? 'lazy' : 'full',
    mayUse(entityType, { id, why }) {
      if (excludeContextIds.includes(id)) return false;
      if (!access || why === 'mentioned') return true;
      if (why === 'relevant') return programRooms.programRoomCanReadEntity(access, entityType, id);
      // The owner may attach another room's document to a request.
      return !access.foreignIds?.has(id) || programRooms.programRoomCanReadEntity(access, entityType, id);
    },
  };
}

/** Of each side. */
const SAID_CHARS = 1500;

const saidLast = (history: readonly LlmMessage[]): string =>
  (['user', 'assistant'] as const)
    .map((side) => history.findLast(({ role, content }) => role === side && withoutNotes(content).trim()))
    .map((message) => withoutNotes(message?.content ?? '').slice(0, SAID_CHARS))
    .join('\n')
    .trim();

const READER = 'get_entity';

function canReadOnDemand(task: AgentTask): boolean {
  if (toolDenier(task)(READER) !== undefined) return false;
  const { permissionCategory } = toolRegistry.get(READER) ?? {};
  return evaluatePermission(READER, task.agentPermissions ?? [], permissionCategory).decision === 'allow';
}

export const idsOfType = ({ refs }: PromptRequest, type: string): string[] =>
  refs.filter((ref) => ref.type === type).map(({ id }) => id);
