/*
 * Lets tests call a record tool by name or stage records directly. Both ways share one task, so
 * what `stageAll` writes is found by later calls unless they override the run.
 */
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { recordTools } from './index.ts';
import { runStaging, type RecordFields } from './runStaging.ts';

export const { task } = toolContext({ runId: 'run' });

/** Calls a tool in the run, and holds a good answer to the schema that plans are wired by. */
export async function call(
  name: string,
  input: Record<string, unknown>,
  { signal, ...otherTask }: Partial<AgentTask> & { signal?: AbortSignal } = {},
): Promise<Record<string, unknown>> {
  const tool = recordTools.find((candidate) => candidate.name === name);
  if (!tool) throw new Error(`No tool ${name}`);
  // Overrides such as another run id or run mode hold for this one call only.
  const own = { ...task, ...otherTask };
  const context = { ...toolContext(own), workspaceId: own.workspaceId, signal };
  const answer = (await tool.execute(input, context)) as Record<string, unknown>;
  // An answer with an `error` lacks the promised fields, so it is not held to the schema.
  if (!answer.error && tool.outputSchema instanceof z.ZodType) tool.outputSchema.parse(answer);
  return answer;
}

export function stageAll(records: Record<string, RecordFields>, collection = 'opportunities'): void {
  for (const [key, fields] of Object.entries(records)) runStaging.stageRecord(task, collection, key, fields);
}
