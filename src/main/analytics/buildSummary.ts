/*
 * Gathers the usage figures for one upload from the database. Messages, runs and model usage count
 * from `start` on; connections count by their present status, whenever they were made. `end` is
 * only passed on as the end of the period.
 */
import { and, eq, gte, inArray, sum } from 'drizzle-orm';
import { chatMessages, chatSessions, connections, getDb, llmUsage, workflowRuns } from '#main/db/index.ts';
import { rowCount } from '#main/db/index.ts';

/** How much Tavrin was used in all workspaces since `start`. Both are ISO-8601. */
export function buildSummary(start: string, end: string) {
  // Runs are dated by their start: one that began before `start` and finished after it is in none
  // of the three counts.
  const started = gte(workflowRuns.startTime, start);
  // Without matching rows the SQL sums are null, which `?? 0` below turns into 0; 5 input and 7
  // output tokens give a total of 12.
  const usage = getDb()
    .select({
      cost: sum(llmUsage.cost).mapWith(Number),
      input: sum(llmUsage.inputTokens).mapWith(Number),
      output: sum(llmUsage.outputTokens).mapWith(Number),
    })
    .from(llmUsage)
    .where(gte(llmUsage.createdAt, start))
    .get();
  return {
    period_start: start,
    period_end: end,
    chat_messages_sent: rowCount(
      chatMessages,
      and(
        // By way of the chats there is an index; otherwise every message would be read.
        inArray(chatMessages.sessionId, getDb().select({ id: chatSessions.id }).from(chatSessions)),
        gte(chatMessages.createdAt, start),
        eq(chatMessages.role, 'user'),
      ),
    ),
    playbook_runs_started: rowCount(workflowRuns, started),
    playbook_runs_completed: rowCount(workflowRuns, and(started, eq(workflowRuns.status, 'completed'))),
    playbook_runs_failed: rowCount(workflowRuns, and(started, eq(workflowRuns.status, 'failed'))),
    connections_connected: rowCount(connections, eq(connections.status, 'connected')),
    llm_cost_usd: usage?.cost ?? 0,
    llm_tokens_total: (usage?.input ?? 0) + (usage?.output ?? 0),
  };
}
