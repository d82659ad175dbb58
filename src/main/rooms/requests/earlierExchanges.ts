/** A run sees the latest turns of its room. What the owner comes back to may have been said long before them. */
import { and, desc, eq, inArray, lt } from 'drizzle-orm';
import { getDb, programRoomRequests as requests } from '#main/db/index.ts';
import { stemOf } from '#main/knowledge/index.ts';
import { isStopword } from '#main/lib/index.ts';
import { betweenTags } from '#shared/rooms/index.ts';
import { MAX_TURNS } from './history.ts';
import { readRequests, requestOfRun, type RequestRow } from './requestRows.ts';
import { roomRunOutputText } from './servedRequest.ts';

const SEARCHED = 500;
const MOST = 3;
const MAX_CHARS = 400;
/** Of all that the message asks about. */
const LEAST_SHARE = 0.6;

const stemsOf = (text: string): Set<string> =>
  new Set(
    [...text.toLowerCase().matchAll(/[\p{L}\p{N}]+/gu)].flatMap(([word]) =>
      isStopword(word) ? [] : stemOf(word),
    ),
  );

function findEarlier({ roomId, acceptanceSequence, objective }: RequestRow): string[] {
  const asked = stemsOf(objective);
  if (asked.size < 2) return [];
  const earlier = getDb()
    .select({ id: requests.id, said: requests.objective })
    .from(requests)
    .where(
      and(
        eq(requests.roomId, roomId),
        lt(requests.acceptanceSequence, acceptanceSequence),
        eq(requests.requesterKind, 'local_user'),
        eq(requests.kind, 'conversation'),
      ),
    )
    .orderBy(desc(requests.acceptanceSequence))
    .limit(SEARCHED)
    .offset(MAX_TURNS)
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

export function earlierExchanges(workspaceId: string, runId: string): string | undefined {
  const request = requestOfRun(workspaceId, runId);
  const ids = request ? findEarlier(request) : [];
  if (ids.length === 0) return undefined;
  const exchanges = readRequests(inArray(requests.id, ids)).map(
    ({ request: { acceptedAt, objective }, run }) =>
      [
        `${new Date(acceptedAt).toLocaleDateString('en-US', { dateStyle: 'full' })}. The owner: ${objective.slice(0, MAX_CHARS)}`,
        `Reply: ${roomRunOutputText(run.outputs)?.slice(0, MAX_CHARS) ?? '(none)'}`,
      ].join('\n'),
  );
  return `## Earlier in this room\nWhat was said of this long ago, the newest first. It may be out of date.\n${betweenTags('earlier', exchanges.join('\n\n'))}`;
}
