import { z } from 'zod';
import { createCustomTool } from '../customTools/storedTools.ts';
import { ToolParametersSchema } from '../customTools/toolParameters.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { parseInput, requiredText, textOrEmpty } from '../support/parseInput.ts';
import type { OutputOperation } from './outputKinds.ts';

const CustomToolPayload = z.object({
  name: requiredText,
  description: textOrEmpty,
  inputSchema: ToolParametersSchema.nullish().transform((schema) => schema ?? {}),
  code: textOrEmpty,
});

export const outputCustomToolImpl: OutputOperation = (payload, context) => {
  const { data, error } = parseInput(CustomToolPayload, payload);
  if (error !== undefined) return { error };
  const { id, name } = createCustomTool(context.workspaceId, data);
  return announceEntity(context, { id, entityType: 'custom_tool', name });
};
