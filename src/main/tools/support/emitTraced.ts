import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';

/** Sends an event to the turn's channel and keeps it in the turn's trace. */
export function emitTraced(
  { emit, trace }: Pick<ToolExecutionContext, 'emit' | 'trace'>,
  event: AgentEvent,
): void {
  emit(event);
  trace.push(event);
}

interface EntityRecord {
  id: string;
  entityType: string;
}

/** Shows something that a tool created or changed in the conversation. Gives it back as the tool's result. */
export function announceEntity<Entity extends EntityRecord>(
  context: ToolExecutionContext,
  entity: Entity,
): Entity {
  emitTraced(context, {
    type: 'structured_output',
    entityType: entity.entityType,
    data: Object.fromEntries(Object.entries(entity)),
  });
  return entity;
}
