/*
 * Lets a client list, generate, create, change and delete custom tools. Generating is a
 * subscription that gets the caller's abort signal; the other procedures are plain calls that need
 * a workspace id, with no default.
 */
import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import {
  createCustomTool,
  deleteCustomTool,
  generateCustomTool,
  listCustomTools,
  ToolGenerateStreamInputSchema,
  ToolParametersSchema,
  updateCustomTool,
} from '#main/tools/index.ts';
import { procedure, router } from './procedure.ts';

/**
 * Later input calls add their fields to this one, so a resolver sees workspaceId beside the tool's
 * fields and has to split it off.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));

const tool = z.object({
  name: z.string().trim().min(1),
  description: z.string(),
  inputSchema: ToolParametersSchema,
  code: z.string(),
});

/** The small tools that the owner writes for the agents of a workspace. */
export const customToolsRouter = router({
  list: inWorkspace.query(({ input }) => listCustomTools(input.workspaceId)),

  /** Proposes a tool for the owner's description, with its progress. */
  generate: procedure
    .input(ToolGenerateStreamInputSchema)
    .subscription(({ input, signal }) => generateCustomTool(input, signal)),

  create: inWorkspace
    .input(tool)
    .mutation(({ input: { workspaceId, ...definition } }) => createCustomTool(workspaceId, definition)),

  update: inWorkspace
    .input(tool.partial().extend({ id: z.string(), status: z.enum(['active', 'disabled']).optional() }))
    .mutation(({ input: { workspaceId, id, ...changes } }) => {
      const updated = updateCustomTool(workspaceId, id, changes);
      // A falsy result becomes an error, so the client can't take an update that matched nothing
      // for a saved one.
      if (!updated) throw new ServiceError('NOT_FOUND', 'This tool is gone.');
      return updated;
    }),

  delete: inWorkspace.input(z.object({ id: z.string() })).mutation(({ input }) => {
    // The return value is not looked at: the answer is success unless this throws.
    deleteCustomTool(input.workspaceId, input.id);
    return { success: true };
  }),
});
