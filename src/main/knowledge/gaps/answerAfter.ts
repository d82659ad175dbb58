import { and, eq, gte, sql } from 'drizzle-orm';
import { chatMessages, getDb, workflowRuns } from '#main/db/index.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';
import type { GapSignal } from './signals.ts';

const MAX_CHARS = 400;

/**
 * How the answer began that an agent gave after an empty search of the workspace: it may have found in a file or a mail
 * what it looked for. Undefined for one that was forgotten, or that only the private route may read.
 */
export function answerAfter({ kind, sessionId, runId, createdAt }: GapSignal): string | undefined {
  if (kind !== 'retrieval_empty') return undefined;
  const text = runId ? answerOfRun(runId) : answerInChat(sessionId ?? '', createdAt);
  return text?.trim().slice(0, MAX_CHARS) || undefined;
}

/** Until its chat has an answer, an empty search says nothing of what is lacking. */
export const isAnswered = (signal: GapSignal): boolean =>
  signal.kind !== 'retrieval_empty' ||
  signal.runId !== null ||
  signal.sessionId === null ||
  answerAfter(signal) !== undefined;

const answerOfRun = (runId: string): string | undefined =>
  extractRunOutputText(
    getDb()
      .select({ outputs: workflowRuns.outputs })
      .from(workflowRuns)
      .where(eq(workflowRuns.id, runId))
      .get()?.outputs,
  );

function answerInChat(inSession: string, since: string): string | undefined {
  const { sessionId, role, content, createdAt, forgottenAt, private: isPrivate } = chatMessages;
  const answer = getDb()
    .select({ content, forgottenAt, isPrivate })
    .from(chatMessages)
    .where(and(eq(sessionId, inSession), eq(role, 'assistant'), gte(createdAt, since)))
    .orderBy(sql`rowid`)
    .get();
  return answer?.forgottenAt || answer?.isPrivate !== false ? undefined : answer.content;
}
