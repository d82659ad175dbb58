import { and, desc, eq, sql } from 'drizzle-orm';
import { bareMcpToolName, parseConnectionId } from '#main/connections/index.ts';
import { chatMessages, connections, getDb } from '#main/db/index.ts';
import { mirrorPatternItem } from '#main/knowledge/index.ts';
import { normalizeMemoryContent } from '#main/lib/index.ts';
import { MEMORY_FORMAT_BLOCKNOTE } from '#shared/documents/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { writePatterns } from './patternItems.ts';

const KIND = { category: 'tool_usage', contentFormat: MEMORY_FORMAT_BLOCKNOTE, maxItems: 100 };
const MAX_ARGUMENTS_NAMED = 12;
/** Servers and models choose these names, and a sentence in their place must not become a memory. */
const PLAIN_NAME = /^[\w.-]{1,64}$/;

/** The names of a call's arguments, in words. */
interface Usage {
  worked: string;
  /** Of an earlier call that failed with other ones. */
  failed: string | undefined;
}

/**
 * Remembers how the chat's last answer used the tools of connections with success, one item for each tool. Only names
 * are kept, never a value, a result or an error text.
 */
export async function extractMcpLearnings({
  source,
  sessionId,
  workspaceId,
}: {
  source: 'chat';
  sessionId: string;
  workspaceId: string;
}): Promise<void> {
  const updates = [...usagesIn(lastTrace(sessionId))].flatMap(([qualifiedName, { worked, failed }]) => {
    const connection = connectionOf(qualifiedName, workspaceId);
    const tool = bareMcpToolName(qualifiedName, connection?.id);
    if (!connection || !PLAIN_NAME.test(tool)) return [];
    const text = `Call \`${tool}\` with ${worked}.${failed ? ` A call with ${failed} failed.` : ''}`;
    return {
      title: `Use ${connection.name} to ${tool.replace(/[_.-]+/g, ' ')}`,
      source: `mcp:${connection.id}`,
      tags: [source, `tool:${tool}`],
      // A plain success must not wipe out what a mistake has taught.
      content: (prior: string | undefined) => (prior && !failed ? prior : normalizeMemoryContent(text).json),
    };
  });
  if (updates.length === 0) return;
  // Agents are never given pattern items: they find these lessons in the graph.
  for (const id of writePatterns(workspaceId, KIND, updates)) mirrorPatternItem(workspaceId, id);
}

const lastTrace = (sessionId: string): Record<string, unknown>[] =>
  getDb()
    .select({ trace: chatMessages.executionTrace })
    .from(chatMessages)
    .where(and(eq(chatMessages.sessionId, sessionId), eq(chatMessages.role, 'assistant')))
    .orderBy(desc(sql`rowid`))
    .limit(1)
    .get()?.trace ?? [];

function usagesIn(trace: readonly Record<string, unknown>[]): Map<string, Usage> {
  const inputs = new Map<unknown, unknown>();
  const failures = new Map<string, string>();
  const usages = new Map<string, Usage>();
  for (const { type, id, tool, input, outcome } of trace) {
    if (type === 'tool_call') inputs.set(id, input);
    const given = inputs.get(id);
    // A long input is stored as cut text.
    if (type !== 'tool_result' || typeof tool !== 'string' || !isRecord(given)) continue;
    const names = describeArguments(given);
    if (outcome === 'error') failures.set(tool, names);
    if (outcome !== 'ok') continue;
    const failed = failures.get(tool);
    usages.set(tool, { worked: names, failed: failed === names ? undefined : failed });
  }
  return usages;
}

function describeArguments(input: Record<string, unknown>): string {
  const names = Object.keys(input)
    .filter((name) => PLAIN_NAME.test(name))
    .toSorted()
    .slice(0, MAX_ARGUMENTS_NAMED);
  return names.map((name) => `\`${name}\``).join(', ') || 'no arguments';
}

function connectionOf(toolName: string, workspaceId: string) {
  const id = parseConnectionId(toolName);
  if (id === undefined) return undefined;
  return getDb()
    .select({ id: connections.id, name: connections.name })
    .from(connections)
    .where(and(eq(connections.id, id), eq(connections.workspaceId, workspaceId)))
    .get();
}
