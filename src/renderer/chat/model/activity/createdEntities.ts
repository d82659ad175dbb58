import { isRecord, textOf } from '#shared/isRecord.ts';
import type { ActivityState } from './activityState.ts';
import { collectToolCalls } from './toolCalls.ts';

export interface CreatedEntity {
  id: string;
  entityType: string;
  name: string;
}

/** What has a screen that opens one of its kind. */
const ROUTABLE_ENTITY_TYPES: ReadonlySet<string> = new Set(['artifact', 'agent', 'playbook', 'hook']);

/** Tools that make something new for the workspace. */
const creates = (tool: string): boolean => tool === 'output' || tool.startsWith('output_');

/** What a reply created and can be opened, each once. */
export function extractCreatedEntities(state?: ActivityState): CreatedEntity[] {
  if (!state) return [];
  const created = new Map<string, CreatedEntity>();
  for (const call of [state, ...state.completedStepSnapshots].flatMap(collectToolCalls)) {
    const { entityType, name, playbookId, ...result } = isRecord(call.result) ? call.result : {};
    // A job is opened by what it runs.
    const id = entityType === 'hook' ? playbookId : result.id;
    if (!creates(call.tool) || call.status !== 'done') continue;
    if (typeof id !== 'string' || typeof entityType !== 'string') continue;
    if (!ROUTABLE_ENTITY_TYPES.has(entityType) || created.has(id)) continue;
    created.set(id, { id, entityType, name: call.entityName ?? textOf(name) ?? entityType });
  }
  return [...created.values()];
}
