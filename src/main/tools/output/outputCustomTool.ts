/*
 * Creates a tool from code that the model wrote, once the payload fits and the task is allowed to
 * run code. Refusal and creation share one reading function, so both give the same answer for the
 * same task.
 */
import { z } from 'zod';
import { createCustomTool } from '../customTools/storedTools.ts';
import { ToolParametersSchema } from '../customTools/toolParameters.ts';
import { executionRefusal } from '../permissions/agentLimits.ts';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { requiredText, textOrEmpty } from '../support/parseInput.ts';
import { readPayload, type OutputOperation } from './outputKinds.ts';

const CustomToolPayload = z.object({
  name: requiredText,
  description: textOrEmpty,
  inputSchema: ToolParametersSchema.nullish().transform((schema) => schema ?? {}),
  code: textOrEmpty,
});

/**
 * The denylist is looked at first, so a task barred from run_code gets that reason; otherwise
 * executionRefusal decides. A missing denylist bars nothing. A missing schema becomes an empty
 * one, for a tool without parameters.
 */
function readCustomTool(payload: ToolInput, { task }: ToolExecutionContext) {
  const { data, error } = readPayload(CustomToolPayload, payload);
  if (error !== undefined) return { refusal: { error } };
  // Every agent may call a custom tool, so writing one is running code.
  const refusal = task.agentToolDenylist?.includes('run_code')
    ? 'This work may not run code, so it cannot create a custom tool.'
    : executionRefusal(task, 'a custom tool');
  return refusal ? { refusal: { error: refusal } } : { data };
}

export const refuseCustomTool: OutputOperation = (payload, context) =>
  readCustomTool(payload, context).refusal;

export const outputCustomToolImpl: OutputOperation = (payload, context) => {
  const { data, refusal } = readCustomTool(payload, context);
  if (refusal) return refusal;
  // The name announced is the one that createCustomTool hands back, so the model hears what the
  // tool is called in the store.
  const { id, name } = createCustomTool(context.workspaceId, data);
  return announceEntity(context, { id, entityType: 'custom_tool', name });
};
