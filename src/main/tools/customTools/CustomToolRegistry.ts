import { and, eq, sql } from 'drizzle-orm';
import { customTools, getDb, timestamp } from '#main/db/index.ts';
import { runInSandbox } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';

const log = createLogger('custom-tools');

/** Failures in a row. */
const AUTO_DISABLE_THRESHOLD = 3;

/** Stands for every `custom_<id>`. What these do is unknown, so nothing is declared about it. */
export const customDispatch: ToolDefinition = {
  name: '__custom_dispatch',
  description: 'Runs a custom tool of the workspace',
  inputSchema: { type: 'object' },
  execute: (input, { workspaceId, toolCallName }) =>
    customToolRegistry.execute(workspaceId, toolCallName.replace(/^custom_/, ''), input),
};

/** Runs the tools that the owner and the agents of a workspace wrote. */
export class CustomToolRegistry {
  /** As models are offered them. */
  getToolsForWorkspace(workspaceId: string): LLMTool[] {
    return getDb()
      .select()
      .from(customTools)
      .where(and(eq(customTools.workspaceId, workspaceId), eq(customTools.status, 'active')))
      .all()
      .map(({ id, description, inputSchema }) => ({ name: `custom_${id}`, description, inputSchema }));
  }

  /** Fails with what went wrong in the tool's code. */
  async execute(workspaceId: string, toolId: string, input: Record<string, unknown> = {}): Promise<unknown> {
    const isTool = and(eq(customTools.id, toolId), eq(customTools.workspaceId, workspaceId));
    const tool = getDb().select().from(customTools).where(isTool).get();
    if (!tool) throw new Error(`Custom tool not found: ${toolId}`);
    if (tool.status === 'disabled') throw new Error(`Custom tool is disabled: ${tool.name}`);

    const answer = await runInSandbox(tool.code, input);
    const lastUsed = timestamp();
    // Counted by the database: the tool may have run several times since it was read.
    if (answer.ok) {
      getDb()
        .update(customTools)
        .set({ usageCount: sql`usage_count + 1`, failureCount: 0, lastUsed, lastError: null })
        .where(isTool)
        .run();
      return answer.result;
    }
    const counted = getDb()
      .update(customTools)
      .set({
        failureCount: sql`failure_count + 1`,
        status: sql`iif(failure_count + 1 >= ${AUTO_DISABLE_THRESHOLD}, 'disabled', status)`,
        lastUsed,
        lastError: answer.error,
      })
      .where(isTool)
      .returning({ failureCount: customTools.failureCount, status: customTools.status })
      .get();
    if (counted?.status === 'disabled') {
      const { failureCount } = counted;
      log.warn(
        { toolId, name: tool.name, failureCount },
        'Custom tool auto-disabled after consecutive failures',
      );
    }
    throw new Error(answer.error);
  }
}

export const customToolRegistry = new CustomToolRegistry();
