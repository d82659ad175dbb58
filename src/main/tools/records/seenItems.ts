import { hash } from 'node:crypto';
import { and, eq, sql } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { perConnection, seenItems, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

/** The same table holds what Tavrin itself keeps of outside acts, such as what runs and chats have sent. */
const OWN_STREAMS = 'tavrin-';
export const SEND_STREAM_PREFIX = 'tavrin-sends:';
export const CHAT_SEND_STREAM_PREFIX = 'tavrin-chat-sends:';

const HASHES_PER_LOOKUP = 500;

export const keyHash = (key: string): string => hash('sha256', key);

/** Whoever could write there could make a mail count as sent, or a payment as one that was made before. */
export const reservedStreamError = (stream: string): string | undefined =>
  stream.startsWith(OWN_STREAMS)
    ? `The stream "${stream}" is reserved. Choose another name, such as "news:daily".`
    : undefined;

const value = sql.placeholder;

const statements = perConnection((db) => ({
  upsert: db
    .insert(seenItems)
    .values({
      id: value('id'),
      workspaceId: value('workspaceId'),
      stream: value('stream'),
      keyHash: value('keyHash'),
      firstSeenAt: value('now'),
      lastSeenAt: value('now'),
      payload: sql`${value('payload')}`,
    })
    .onConflictDoUpdate({
      target: [seenItems.workspaceId, seenItems.stream, seenItems.keyHash],
      set: { lastSeenAt: sql`excluded.last_seen_at`, payload: sql`coalesce(excluded.payload, payload)` },
    })
    .returning({ id: seenItems.id })
    .prepare(),
  among: db
    .select({ keyHash: seenItems.keyHash, payload: seenItems.payload })
    .from(seenItems)
    .where(
      and(
        eq(seenItems.workspaceId, value('workspaceId')),
        eq(seenItems.stream, value('stream')),
        sql`${seenItems.keyHash} IN (SELECT value FROM json_each(${value('hashes')}))`,
      ),
    )
    .prepare(),
}));

/** True when the key is new in the stream. Without a payload the stored one stays. */
export function upsertSeen(
  workspaceId: string,
  stream: string,
  key: string,
  payload?: Record<string, unknown>,
): boolean {
  const refusal = reservedStreamError(stream);
  if (refusal) throw new Error(refusal);
  const id = generateId();
  const row = statements().upsert.get({
    id,
    workspaceId,
    stream,
    keyHash: keyHash(key),
    now: timestamp(),
    payload: payload ? JSON.stringify(payload) : null,
  });
  return row?.id === id;
}

/** The same for a run's work. A rehearsal says it too, and leaves the stream as it is. */
export const meetKey = (
  { workspaceId, runMode }: Pick<AgentTask, 'workspaceId' | 'runMode'>,
  stream: string,
  key: string,
  payload?: Record<string, unknown>,
): boolean =>
  runMode === 'rehearsal'
    ? findSeen(workspaceId, stream, [key]).size === 0
    : upsertSeen(workspaceId, stream, key, payload);

/** Those of the keys that the stream has met, each with what it has kept of it. */
export function findSeen(
  workspaceId: string,
  stream: string,
  keys: readonly string[],
): Map<string, Record<string, unknown>> {
  const seen = new Map<string, Record<string, unknown>>();
  for (let start = 0; start < keys.length; start += HASHES_PER_LOOKUP) {
    const byHash = new Map(keys.slice(start, start + HASHES_PER_LOOKUP).map((key) => [keyHash(key), key]));
    const hashes = JSON.stringify([...byHash.keys()]);
    for (const row of statements().among.all({ workspaceId, stream, hashes })) {
      const key = byHash.get(row.keyHash);
      if (key !== undefined) seen.set(key, row.payload ?? {});
    }
  }
  return seen;
}
