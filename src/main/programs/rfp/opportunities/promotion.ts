/** A published record becomes a row. Publishing it again never touches what the owner has done with it. */
import { and, eq, isNull } from 'drizzle-orm';
import type { RfpRecords } from '#main/contracts/feed.ts';
import { feedItems, getDb, rfpOpportunities as opportunities, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import { AMENDMENT_SILENT_STAGES } from '#shared/rfp/index.ts';
import { syncRequirementsFromPayload } from '../sources/requirements.ts';
import { opportunityByKey, writeOpportunity, type OpportunityRow } from './opportunityRows.ts';

const log = createLogger('rfp-opportunities');

type Payload = Record<string, unknown>;

/**
 * These markers live in the stored payload, not in what a source publishes, so they have to be
 * carried over by hand whenever the payload is replaced.
 */
const AMENDMENT_KEYS = new Set(['__amendedAt', '__amendmentNote', '__amendmentSeenAt']);

/**
 * Gives null and not undefined, because Drizzle skips undefined fields in an update and the old
 * value would remain after the source has dropped it.
 */
const text = (value: unknown) => textOf(value) ?? null;
/**
 * A number written as text gives null, and so do NaN and infinity.
 */
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null);
/**
 * One item that is not a string discards the whole list, while an empty list is kept.
 */
const texts = (value: unknown) =>
  Array.isArray(value) && value.every((item) => typeof item === 'string') ? value : null;

export function promoteRfpFeedItem(
  card: Parameters<RfpRecords['promoteRfpFeedItem']>[0],
): { id: string; isNew: boolean } | undefined {
  const { workspaceId, title, payload, feedItemId, runId, playbookId } = card;
  const dedupKey = textOf(card.dedupKey);
  // The key is what finds the row again at the next publication. The undefined returned here is
  // also how the backfill tells a skipped card from a promoted one.
  if (!dedupKey) {
    log.warn({ title }, 'rfp_opportunity emitted without dedupKey — no domain row');
    return undefined;
  }
  const score = number(payload.score);
  // Everything here is overwritten at each publication. The stage, its history and the creation
  // time must stay out of it, or publishing again would undo the owner's work.
  const fromSource = {
    title,
    agency: text(payload.agency),
    solicitationNumber: text(payload.solicitationNumber),
    url: text(payload.url),
    estimatedValue: number(payload.estimatedValue),
    responseDeadline: text(payload.responseDeadline),
    locations: texts(payload.locations),
    setAside: text(payload.setAside),
    naicsCodes: texts(payload.naicsCodes),
    matchScore: score === null ? null : Math.round(score),
    verificationLevel: text(payload.verificationLevel),
    feedItemId,
    runId,
    playbookId,
  };
  const known = opportunityByKey(workspaceId, dedupKey);
  if (known) {
    // `known` was read before this write, so it still has the old deadline and the old card, and
    // `withAmendment` needs both.
    writeOpportunity(known.id, { ...fromSource, payload: withAmendment(known, payload) });
    // Gets only the id, so the row has to be written first, here as well as after the insert
    // below.
    syncRequirementsFromPayload(known.id);
    return { id: known.id, isNew: false };
  }
  const id = generateId();
  const now = timestamp();
  const times = { stageUpdatedAt: now, createdAt: now, updatedAt: now };
  getDb()
    .insert(opportunities)
    .values({ ...fromSource, ...times, id, workspaceId, dedupKey, payload, stageHistory: [] })
    .run();
  syncRequirementsFromPayload(id);
  return { id, isNew: true };
}

function withAmendment(known: OpportunityRow, published: Payload): Payload {
  const marker = Object.entries(known.payload ?? {}).filter(([key]) => AMENDMENT_KEYS.has(key));
  // The stored markers are spread last, so a published payload can neither erase nor replace them.
  const payload = { ...published, ...Object.fromEntries(marker) };
  const [before, after] = [known.responseDeadline, textOf(published.responseDeadline)];
  // Both deadlines must be there: a first deadline, or one that vanishes, is no move. The parsed
  // times are compared too, so "2031-03-03" and "2031-03-03T00:00:00Z" count as equal. Two
  // different texts that can't be parsed do count as a move, since NaN never equals NaN.
  const hasMoved = before && after && before !== after && Date.parse(before) !== Date.parse(after);
  // The owner's part is checked last because it may need a query.
  if (!hasMoved || AMENDMENT_SILENT_STAGES.includes(known.stage) || !ownerHasActed(known)) return payload;
  // Replaces the time and the note of an earlier amendment, while an `__amendmentSeenAt` carried
  // over above stays as it was.
  return {
    ...payload,
    __amendedAt: timestamp(),
    __amendmentNote: `Response deadline moved ${before} → ${after}`,
  };
}

/**
 * Any stage past the first shows that the owner has acted. In the first stage only a dismissed
 * card does.
 */
function ownerHasActed({ stage, feedItemId }: OpportunityRow): boolean {
  if (stage !== 'discovered') return true;
  const isItsCard = eq(feedItems.id, feedItemId ?? '');
  return (
    getDb().select({ state: feedItems.state }).from(feedItems).where(isItsCard).get()?.state === 'dismissed'
  );
}

/** Runs at every start. A card and its row are written together, so only cards without a row need it. */
export function backfillRfpOpportunities(workspaceId: string): { promoted: number; skipped: number } {
  const { id: feedItemId, headline: title, dedupKey, payload, runId, playbookId } = feedItems;
  // The left join with the null test keeps just the cards without a row. A card without a key
  // never matches, since null equals nothing in SQL, so it turns up at each start and is counted
  // as skipped.
  const cards = getDb()
    .select({ feedItemId, title, dedupKey, payload, runId, playbookId })
    .from(feedItems)
    .leftJoin(
      opportunities,
      and(eq(opportunities.workspaceId, workspaceId), eq(opportunities.dedupKey, dedupKey)),
    )
    .where(
      and(
        eq(feedItems.workspaceId, workspaceId),
        eq(feedItems.recordType, 'rfp_opportunity'),
        isNull(opportunities.id),
      ),
    )
    .all();
  // The filter is run for its effect, and its length counts the cards that got a result. If two
  // cards share a key, the first inserts the row and the second updates it, and both count as
  // promoted. An error in one undoes the whole batch.
  const { length: promoted } = getDb().transaction(() =>
    cards.filter((card) => promoteRfpFeedItem({ ...card, workspaceId, payload: card.payload ?? {} })),
  );
  return { promoted, skipped: cards.length - promoted };
}
