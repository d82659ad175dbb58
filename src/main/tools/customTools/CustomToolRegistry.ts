import { and, eq, sql } from 'drizzle-orm';
import { customTools, getDb, timestamp } from '#main/db/index.ts';
import { hashJson, runInSandbox } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { LLMTool } from '#main/models/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';

const log = createLogger('custom-tools');

/** Faults in a row. */
const AUTO_DISABLE_THRESHOLD = 3;
/** What the code itself throws to turn a call away. A fault has the name of its kind, such as TypeError. */
const REFUSAL = /^Error: /;

const nameOf = (toolId: string) => `custom_${toolId}`;
const idIn = (toolName: string) => toolName.replace(/^custom_/, '');

/** Stands for every `custom_<id>`. What these do is unknown, so nothing is declared about it. */
export const customDispatch: ToolDefinition = {
  name: '__custom_dispatch',
  description: 'Runs a custom tool of the workspace',
  inputSchema: { type: 'object' },
  execute: (input, { workspaceId, toolCallName }) =>
    customToolRegistry.execute(workspaceId, idIn(toolCallName), input),
};

/** Runs the tools that the owner and the agents of a workspace wrote. */
export class CustomToolRegistry {
  /** The last failing call of each tool. The same one again shows no new fault. */
  private readonly lastFailures = new Map<string, string>();

  /** As models are offered them. */
  getToolsForWorkspace(workspaceId: string): LLMTool[] {
    return getDb()
      .select()
      .from(customTools)
      .where(and(eq(customTools.workspaceId, workspaceId), eq(customTools.status, 'active')))
      .all()
      .map(({ id, description, inputSchema }) => ({ name: nameOf(id), description, inputSchema }));
  }

  /** What a call's arguments are checked by; undefined unless the name is that of a custom tool. */
  inputSchemaOf(workspaceId: string, toolName: string): Record<string, unknown> | undefined {
    if (!toolName.startsWith('custom_')) return undefined;
    const isTool = and(eq(customTools.id, idIn(toolName)), eq(customTools.workspaceId, workspaceId));
    return getDb().select({ inputSchema: customTools.inputSchema }).from(customTools).where(isTool).get()
      ?.inputSchema;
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
    const call = hashJson([tool.code, input]);
    const isNewFault = !REFUSAL.test(answer.error) && this.lastFailures.get(toolId) !== call;
    this.lastFailures.set(toolId, call);
    if (!isNewFault) throw new Error(answer.error);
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
