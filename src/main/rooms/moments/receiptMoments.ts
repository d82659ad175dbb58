/** What changed in the company's facts, told in the room that relies on them. */
import { and, between, eq, inArray } from 'drizzle-orm';
import { z } from 'zod';
import { chatMessages, getDb, programRoomRequests as requests } from '#main/db/index.ts';
import { listStateEvents } from '#main/knowledge/index.ts';
import { parseStored } from '#main/models/index.ts';
import type { MomentPayload } from '#shared/rooms/index.ts';
import { roomRow } from '../definitions/roomBinding.ts';
import { listRoomSetupItems } from '../setup/interview/items.ts';
import type { MomentFacts, SpeakingRoom } from './templates.ts';

const MAX_EVENTS = 40;
/**
 * How long after the owner's words a new fact is still taken to come from them.
 */
const CAPTURE_WINDOW_MS = 120_000;
const RECEIPT_BURST_MS = 60_000;
/**
 * A move across this fit is told however small it is; LEAST_FIT_MOVE applies only to moves that
 * stay on one side.
 */
const GOOD_FIT = 75;
const LEAST_FIT_MOVE = 3;

type StateEvent = ReturnType<typeof listStateEvents>[number];

const movedSchema = z.object({ title: z.string(), before: z.number().nullish(), after: z.number() });
/**
 * Asks for at least one opportunity and checks only the first, the one that is named. The rest may
 * have any shape, as they are merely counted.
 */
const impactSchema = z.object({ opportunities: z.tuple([movedSchema], z.unknown()) });

/** The owner's words are requests; those of an older room stand in its chat. */
function followsOwner({ workspaceId, program }: SpeakingRoom, time: string): boolean {
  const room = roomRow(workspaceId, program.id);
  if (!room) return false;
  // Both ends of the range are included, so words exactly 120 seconds before the event still
  // count.
  const from = new Date(Date.parse(time) - CAPTURE_WINDOW_MS).toISOString();
  const db = getDb();
  // A query runs only when its get is called, so the chat is searched only if no request was
  // found.
  return [
    db
      .select({ id: requests.id })
      .from(requests)
      .where(
        and(
          eq(requests.workspaceId, workspaceId),
          between(requests.acceptedAt, from, time),
          eq(requests.roomId, room.id),
          inArray(requests.kind, ['conversation', 'setup']),
          eq(requests.requesterKind, 'local_user'),
        ),
      ),
    db
      .select({ id: chatMessages.id })
      .from(chatMessages)
      .where(
        and(
          eq(chatMessages.sessionId, room.sessionId),
          between(chatMessages.createdAt, from, time),
          eq(chatMessages.role, 'user'),
        ),
      ),
  ].some((said) => said.get() !== undefined);
}

/** The facts card itself asks, until the owner leaves it for later. */
function isAskedOnCard({ workspaceId, program }: SpeakingRoom): boolean {
  const room = roomRow(workspaceId, program.id);
  // The newest entry in the list's order decides, so an earlier facts card that was dismissed has
  // no say once another follows.
  const card = room && listRoomSetupItems(workspaceId, room.id).findLast(({ kind }) => kind === 'facts');
  return card !== undefined && card.state !== 'dismissed';
}

/**
 * Joins facts noted in quick succession into one receipt. The events must come oldest first,
 * because each is compared with the last open burst only.
 */
function captureReceipts(room: SpeakingRoom, events: readonly StateEvent[]): MomentFacts[] {
  const bursts: { id: string; at: string; count: number }[] = [];
  for (const { id, eventType, newValueJson, occurredAt: at } of events) {
    // The authority is matched in the raw text, which works for JSON written without spaces, as
    // JSON.stringify writes it. A confirmed fact needs no further confirmation, so it gives no
    // receipt.
    if (
      eventType !== 'created' ||
      newValueJson?.includes('"authority":"user_confirmed"') ||
      !followsOwner(room, at)
    )
      continue;
    const open = bursts.at(-1);
    // The burst's time moves on with each event, so the gap counts from the last one: facts at 0,
    // 50 and 100 seconds form a single receipt of three. The id remains that of the first, so it
    // does not change as the burst grows.
    if (open && Date.parse(at) - Date.parse(open.at) <= RECEIPT_BURST_MS)
      Object.assign(open, { at, count: open.count + 1 });
    else bursts.push({ id, at, count: 1 });
  }
  if (bursts.length === 0 || isAskedOnCard(room)) return [];
  return bursts.map(({ id, at, count }) => ({
    id: `receipt:${id}`,
    type: 'receipt',
    at,
    payload: { eventKind: 'candidates', candidateCount: count },
    doors: [
      {
        id: 'confirm',
        label: 'Review & confirm',
        kind: 'navigate',
        href: '/knowledge?view=overview',
        tone: 'primary',
      },
    ],
  }));
}

/** Nothing for an event that is not worth telling. */
function changeOf({ eventType, newValueJson }: StateEvent): MomentPayload | undefined {
  if (
    eventType === 'promoted' ||
    (eventType === 'authority_changed' && newValueJson?.includes('user_confirmed'))
  )
    return { eventKind: 'rule_confirmed' };
  if (eventType === 'deprecated') return { eventKind: 'rule_dropped' };
  if (eventType !== 'impact') return undefined;
  const moved = parseStored(impactSchema, newValueJson)?.opportunities;
  // An impact whose details cannot be read is still told, only without title and numbers.
  if (!moved) return { eventKind: 'impact' };
  const { title, before = null, after } = moved[0];
  // Slight means less than 3 points and on the same side of 75: 80 to 82 is, 74 to 76 is not.
  // Without an earlier fit there is nothing to compare, so the event is always told.
  const isSlight =
    before !== null && Math.abs(after - before) < LEAST_FIT_MOVE && before < GOOD_FIT === after < GOOD_FIT;
  return isSlight
    ? undefined
    : { eventKind: 'impact', impact: { count: moved.length, title, before, after } };
}

export function receiptMoments(room: SpeakingRoom, since: string): MomentFacts[] {
  // Programs that do not use the company's facts get no receipts, and nothing is read for them.
  if (!room.program.usesCompanyState) return [];
  // The limit of 40 applies before the cut by date. The reversal puts the oldest first, as
  // captureReceipts requires.
  const events = listStateEvents(room.workspaceId, MAX_EVENTS)
    .filter(({ occurredAt }) => occurredAt >= since)
    .toReversed();
  const changes = events.flatMap((event): MomentFacts[] => {
    const { id, entityId, entityName, occurredAt: at } = event;
    const change = changeOf(event);
    return change
      ? [
          {
            id: `receipt:${id}`,
            type: 'receipt',
            at,
            payload: { ...change, ...(entityName && { entityName }), entityId },
            doors: [],
          },
        ]
      : [];
  });
  // The two lists are not merged by time here; composeRoomMoments sorts everything together.
  return [...captureReceipts(room, events), ...changes];
}
