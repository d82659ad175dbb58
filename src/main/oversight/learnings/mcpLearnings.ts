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

/** The names of the arguments of a call that worked, and of an earlier one that failed. */
interface Lesson {
  worked: string[];
  failed: string[];
}

/**
 * Remembers what the chat's last answer has learnt the hard way about the tools of connections, one item for each tool.
 * A call that worked at once teaches nothing that the tool does not say of itself. Only names are kept, never a value,
 * a result or an error text.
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
  const updates = [...lessonsIn(lastTrace(sessionId))].flatMap(([qualifiedName, { worked, failed }]) => {
    const connection = connectionOf(qualifiedName, workspaceId);
    const tool = bareMcpToolName(qualifiedName, connection?.id);
    if (!connection || !PLAIN_NAME.test(tool)) return [];
    const text = `Call \`${tool}\` with ${inWords(worked)}. A call with ${inWords(failed)} failed.`;
    return {
      title: `Use ${connection.name} to ${tool.replace(/[_.-]+/g, ' ')}`,
      source: `mcp:${connection.id}`,
      tags: [source, `tool:${tool}`],
      content: () => normalizeMemoryContent(text).json,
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

function lessonsIn(trace: readonly Record<string, unknown>[]): Map<string, Lesson> {
  const inputs = new Map<unknown, unknown>();
  const failures = new Map<string, string[]>();
  const lessons = new Map<string, Lesson>();
  for (const { type, id, tool, input, outcome } of trace) {
    if (type === 'tool_call') inputs.set(id, input);
    const given = inputs.get(id);
    // A long input is stored as cut text.
    if (type !== 'tool_result' || typeof tool !== 'string' || !isRecord(given)) continue;
    const names = Object.keys(given).filter((name) => PLAIN_NAME.test(name));
    if (outcome === 'error') failures.set(tool, names);
    const failed = failures.get(tool) ?? [];
    // With the same names it was the values, or the service, that made it fail.
    const isNamedWrong = failed.some((name) => !names.includes(name));
    if (outcome === 'ok' && isNamedWrong) lessons.set(tool, { worked: names, failed });
  }
  return lessons;
}

const inWords = (names: readonly string[]): string =>
  names
    .toSorted()
    .slice(0, MAX_ARGUMENTS_NAMED)
    .map((name) => `\`${name}\``)
    .join(', ') || 'no arguments';

function connectionOf(toolName: string, workspaceId: string) {
  const id = parseConnectionId(toolName);
  if (id === undefined) return undefined;
  return getDb()
    .select({ id: connections.id, name: connections.name })
    .from(connections)
    .where(and(eq(connections.id, id), eq(connections.workspaceId, workspaceId)))
    .get();
}
