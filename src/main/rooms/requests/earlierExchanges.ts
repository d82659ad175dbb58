/** A run sees the latest turns of its room. What the owner comes back to may have been said long before them. */
import { and, desc, eq, inArray, lt } from 'drizzle-orm';
import { getDb, programRoomRequests as requests } from '#main/db/index.ts';
import { stemOf } from '#main/knowledge/index.ts';
import { isStopword } from '#main/lib/index.ts';
import { betweenTags, type ProgramRoomExecutionScope } from '#shared/rooms/index.ts';
import { startOfRoomHistory } from './history.ts';
import { readRequests, requestOfRun, type RequestRow } from './requestRows.ts';
import { roomRunOutputText } from './servedRequest.ts';

const SEARCHED = 500;
const MOST = 3;
const MAX_CHARS = 400;
const MAX_FIRST_CHARS = 200;
/** Of all that the message asks about. */
const LEAST_SHARE = 0.6;

const stemsOf = (text: string): Set<string> =>
  new Set(
    [...text.toLowerCase().matchAll(/[\p{L}\p{N}]+/gu)].flatMap(([word]) =>
      isStopword(word) ? [] : stemOf(word),
    ),
  );

/** The owner's messages of a time that the run's history does not reach. */
const messagesBefore = (start: string, { roomId }: RequestRow) =>
  and(
    eq(requests.roomId, roomId),
    lt(requests.acceptedAt, start),
    eq(requests.requesterKind, 'local_user'),
    eq(requests.kind, 'conversation'),
  );

function findEarlier(start: string, request: RequestRow): string[] {
  const asked = stemsOf(request.objective);
  if (asked.size < 2) return [];
  const earlier = getDb()
    .select({ id: requests.id, said: requests.objective })
    .from(requests)
    .where(messagesBefore(start, request))
    .orderBy(desc(requests.acceptanceSequence))
    .limit(SEARCHED)
    .all()
    .map(({ id, said }) => ({ id, shared: stemsOf(said).intersection(asked) }));
  // The rarer the more. What was never said counts half: another word may stand for it, or the matter is a new one.
  const weights = new Map(
    [...asked].map((stem) => {
      const heard = earlier.filter(({ shared }) => shared.has(stem)).length;
      return [stem, heard > 0 ? Math.log(1 + earlier.length / heard) : Math.log(1 + earlier.length) / 2];
    }),
  );
  const weigh = (stems: Iterable<string>) =>
    [...stems].reduce((sum, stem) => sum + (weights.get(stem) ?? 0), 0);
  const least = LEAST_SHARE * weigh(weights.keys());
  return earlier
    .filter(({ shared }) => shared.size > 1 && weigh(shared) >= least)
    .toSorted((a, b) => weigh(b.shared) - weigh(a.shared))
    .slice(0, MOST)
    .map(({ id }) => id);
}

const dayOf = (at: string): string => new Date(at).toLocaleDateString('en-US', { dateStyle: 'full' });

export function earlierExchanges(
  workspaceId: string,
  runId: string,
  { sessionId }: Pick<ProgramRoomExecutionScope, 'sessionId'>,
): string | undefined {
  const request = requestOfRun(workspaceId, runId);
  if (!request) return undefined;
  const start = startOfRoomHistory(sessionId, request);
  const first = getDb()
    .select()
    .from(requests)
    .where(messagesBefore(start, request))
    .orderBy(requests.acceptanceSequence)
    .limit(1)
    .get();
  if (!first) return undefined;
  const ids = findEarlier(start, request);
  const found = ids.length > 0 ? readRequests(inArray(requests.id, ids)) : [];
  const exchanges = found.map(({ request: { acceptedAt, objective }, run }) =>
    [
      `${dayOf(acceptedAt)}. The owner: ${objective.slice(0, MAX_CHARS)}`,
      `Reply: ${roomRunOutputText(run.outputs)?.slice(0, MAX_CHARS) ?? '(none)'}`,
    ].join('\n'),
  );
  // Else the first turn that the model sees would pass for the beginning.
  const beginning = `${dayOf(first.acceptedAt)}, the owner's first message: ${first.objective.slice(0, MAX_FIRST_CHARS)}`;
  return [
    '## Earlier in this room',
    `You see only the latest part of this conversation. Here is how it began${found.length > 0 ? ', and what was said of this matter, the newest first' : ''}. It may be out of date.`,
    betweenTags('earlier', [beginning, ...exchanges].join('\n\n')),
  ].join('\n');
}
