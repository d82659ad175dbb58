import { and, desc, eq, gte, lt, ne, sql, type SQL } from 'drizzle-orm';
import { getDb, seenItems, timestamp } from '#main/db/index.ts';
import { CHAT_SEND_STREAM_PREFIX, SEND_STREAM_PREFIX } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';

const SEND_STREAMS_END = 'tavrin-sends;';
const SEND_KIND = 'send_identity';

export interface SendKey {
  stream: string;
  keyHash: string;
}

/** What is kept of a call, without secrets. */
export interface SendMeta {
  tool: string;
  /** Its arguments in a few words. */
  call?: string;
  /** The people or the conversation that it goes to. */
  addressee?: string;
  amounts?: string;
  /** The message that it answers. */
  answers?: string;
  /** Everybody whom it names, one by one. From then on the owner knows them. */
  people?: string[];
}

/** Handed to its service and not confirmed. Where nothing was kept, the texts are empty. */
export interface PendingSend {
  keyHash: string;
  tool: string;
  call: string;
  addressee: string;
  amounts: string;
  at: string;
  /** See `noteTold`. */
  isTold: boolean;
}

/** What its service has confirmed. */
export type CommittedSend = PendingSend;

export type SendState = 'pending' | 'committed';

/** The sends of a run. */
export const runSendStream = (runId: string): string => SEND_STREAM_PREFIX + runId;
/** What was sent from a chat, outside all runs. */
export const chatSendStream = (chatId: string): string => CHAT_SEND_STREAM_PREFIX + chatId;

const { workspaceId: ofWorkspace, stream: ofStream, keyHash: ofKey, lastSeenAt, payload } = seenItems;

const text = (member: string) => sql<string>`coalesce(${payload} ->> ${member}, '')`;
const sendFields = {
  keyHash: ofKey,
  tool: text('tool'),
  call: text('call'),
  addressee: text('addressee'),
  amounts: text('amounts'),
  at: text('at'),
  isTold: sql<number>`${payload} ->> 'isTold' IS 1`.mapWith(Boolean),
};
const isInState = (state: SendState) =>
  and(sql`${payload} ->> 'kind' = ${SEND_KIND}`, sql`${payload} ->> 'state' = ${state}`);

const isKey = (workspaceId: string, { stream, keyHash }: SendKey) =>
  and(eq(ofWorkspace, workspaceId), eq(ofStream, stream), eq(ofKey, keyHash));

const find = (workspaceId: string, key: SendKey) =>
  getDb().select().from(seenItems).where(isKey(workspaceId, key)).get();

function insert(workspaceId: string, key: SendKey, now: string, record: Record<string, unknown>): void {
  getDb()
    .insert(seenItems)
    .values({ ...key, id: generateId(), workspaceId, firstSeenAt: now, lastSeenAt: now, payload: record })
    .run();
}

function update(id: string, values: Partial<typeof seenItems.$inferInsert>): void {
  getDb().update(seenItems).set(values).where(eq(seenItems.id, id)).run();
}

/** Before a call is handed to its service: from now on it may have happened. */
export function recordSendPending(workspaceId: string, key: SendKey, meta: SendMeta): void {
  const now = timestamp();
  const row = find(workspaceId, key);
  if (!row) insert(workspaceId, key, now, { kind: SEND_KIND, state: 'pending', ...meta, at: now });
  else if (row.payload?.state !== 'committed') update(row.id, { lastSeenAt: now });
}

/** For what the owner wants done once more: its end is open again. */
export function reopenSend(workspaceId: string, key: SendKey, meta: SendMeta): void {
  const row = find(workspaceId, key);
  if (!row) return recordSendPending(workspaceId, key, meta);
  const now = timestamp();
  update(row.id, { lastSeenAt: now, payload: { kind: SEND_KIND, state: 'pending', ...meta, at: now } });
}

/** Once the service has confirmed it. */
export function recordSendCommitted(workspaceId: string, key: SendKey, { tool }: { tool: string }): void {
  const now = timestamp();
  const committed = { kind: SEND_KIND, state: 'committed', tool };
  const row = find(workspaceId, key);
  if (row) update(row.id, { lastSeenAt: now, payload: { ...row.payload, ...committed } });
  else insert(workspaceId, key, now, { ...committed, at: now });
}

/** Undefined for what was never handed to its service. */
export const readSendState = (workspaceId: string, key: SendKey): SendState | undefined =>
  find(workspaceId, key)?.payload?.state as SendState | undefined;

/** For a call of which it is certain that it was not done. */
export function withdrawPendingSend(workspaceId: string, key: SendKey): void {
  getDb()
    .delete(seenItems)
    .where(and(isKey(workspaceId, key), sql`${payload} ->> 'state' = 'pending'`))
    .run();
}

/** Of one run, or of all. */
export const listPendingSends = (workspaceId: string, runId?: string): PendingSend[] =>
  pendingIn(
    workspaceId,
    runId === undefined
      ? and(gte(ofStream, SEND_STREAM_PREFIX), lt(ofStream, SEND_STREAMS_END))
      : eq(ofStream, runSendStream(runId)),
  );

/** What was sent from the chat before more than its key was kept is left out: it may have been confirmed. */
export const listPendingInChat = (workspaceId: string, chatId: string): PendingSend[] =>
  pendingIn(workspaceId, eq(ofStream, chatSendStream(chatId))).filter(({ call }) => call !== '');

/** The owner has been told that its end is not known, and has let something else be done. */
export function noteTold(workspaceId: string, key: SendKey): void {
  const row = find(workspaceId, key);
  if (row) update(row.id, { payload: { ...row.payload, isTold: true } });
}

const pendingIn = (workspaceId: string, inStreams: SQL | undefined): PendingSend[] =>
  getDb()
    .select(sendFields)
    .from(seenItems)
    .where(and(eq(ofWorkspace, workspaceId), inStreams, isInState('pending')))
    .all();

/** The very same call, as other work has made it since then. Its end is not known, nor has the owner been told so. */
export const listPendingElsewhere = (
  workspaceId: string,
  { stream, tool, call, since }: { stream: string; tool: string; call: string; since: string },
): SendKey[] =>
  getDb()
    .select({ stream: ofStream, keyHash: ofKey })
    .from(seenItems)
    .where(
      and(
        eq(ofWorkspace, workspaceId),
        ne(ofStream, stream),
        isInState('pending'),
        eq(sendFields.tool, tool),
        eq(sendFields.call, call),
        gte(sendFields.at, since),
        eq(sendFields.isTold, 0),
      ),
    )
    .all();

const isSentElsewhere = (workspaceId: string, { stream, since }: { stream: string; since: string }) =>
  and(eq(ofWorkspace, workspaceId), ne(ofStream, stream), isInState('committed'), gte(sendFields.at, since));

/** To whom other work has answered the same message since then. */
export const answeredElsewhere = (
  workspaceId: string,
  { stream, message, since }: { stream: string; message: string; since: string },
): string[] =>
  getDb()
    .select({ addressee: sendFields.addressee })
    .from(seenItems)
    .where(and(isSentElsewhere(workspaceId, { stream, since }), eq(text('answers'), message)))
    .all()
    .flatMap(({ addressee }) => addressee.split(','));

/** What other work has sent since then, in the order in which it left. */
export const listSentElsewhere = (
  workspaceId: string,
  { stream, since }: { stream: string; since: string },
): CommittedSend[] =>
  getDb()
    .select(sendFields)
    .from(seenItems)
    .where(isSentElsewhere(workspaceId, { stream, since }))
    .orderBy(sendFields.at)
    .all();

/** When work has last written to one of these people since then, from whatever workspace and whatever came of it. */
export const lastWrittenTo = (people: readonly string[], since: string): string | undefined =>
  getDb()
    .select({ at: lastSeenAt, addressee: sendFields.addressee })
    .from(seenItems)
    .where(and(gte(lastSeenAt, since), sql`${payload} ->> 'kind' = ${SEND_KIND}`))
    .orderBy(desc(lastSeenAt))
    .all()
    .find(({ addressee }) => addressee.split(',').some((address) => people.includes(address)))?.at;

/** In the order in which they were made. */
export const listCommittedSends = (workspaceId: string, runId: string): CommittedSend[] =>
  getDb()
    .select(sendFields)
    .from(seenItems)
    .where(and(eq(ofWorkspace, workspaceId), eq(ofStream, runSendStream(runId)), isInState('committed')))
    .orderBy(sql`rowid`)
    .all();

export const isSendRecorded = (workspaceId: string, key: SendKey): boolean =>
  find(workspaceId, key) !== undefined;

/** For a run that does the work of another anew: it must not do again what that one has done. */
export function takeOverSends(workspaceId: string, fromRunId: string, byRunId: string): void {
  getDb()
    .update(seenItems)
    .set({ stream: runSendStream(byRunId) })
    .where(and(eq(ofWorkspace, workspaceId), eq(ofStream, runSendStream(fromRunId))))
    .run();
}

/** After a confirmed send that a later request must not repeat unasked. */
export function recordSend(workspaceId: string, key: SendKey): void {
  const now = timestamp();
  const row = find(workspaceId, key);
  if (row) update(row.id, { lastSeenAt: now });
  else insert(workspaceId, key, now, { kind: 'send_idempotency' });
}
