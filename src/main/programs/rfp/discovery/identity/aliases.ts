/** A source's record keeps one key for good, however often it is listed and changed. */
import { and, eq, sql } from 'drizzle-orm';
import {
  feedItems,
  getDb,
  perConnection,
  rfpIdentityAliases as aliases,
  rfpOpportunities as opportunities,
  timestamp,
} from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { opportunityByKey } from '../../opportunities/opportunityRows.ts';

type Fields = Record<string, unknown>;

const value = sql.placeholder;

/**
 * The statements are prepared for each connection and filled through named placeholders. The CASE
 * yields null for a payload that is not valid JSON, where the arrow operator would raise an error
 * and fail the whole query.
 */
const statements = perConnection((db) => ({
  // Spelled as the index is, or it would not be used.
  ofSourceRecord: db
    .select({ dedupKey: opportunities.dedupKey })
    .from(opportunities)
    .where(
      and(
        eq(opportunities.workspaceId, value('workspaceId')),
        sql`CASE WHEN json_valid(payload) THEN payload ->> '$.sourceId' END = ${value('sourceId')}`,
        sql`CASE WHEN json_valid(payload) THEN payload ->> '$.externalId' END = ${value('externalId')}`,
      ),
    )
    .prepare(),
  alias: db
    .select()
    .from(aliases)
    .where(
      and(
        eq(aliases.workspaceId, value('workspaceId')),
        eq(aliases.sourceId, value('sourceId')),
        eq(aliases.externalId, value('externalId')),
      ),
    )
    .prepare(),
}));

/** What does not change the meaning does not change the form. */
function comparisonFields(fields: Fields): Fields {
  // Arrays compare as sorted sets of strings, and runs of white space as one space. A date such as
  // 2999-03-05 becomes 2999-03-05T00:00:00.000Z, so two spellings of one instant agree; text that
  // is no date gives null from toJSON and is compared as it stands.
  const compared = (key: string, field: unknown) => {
    if (Array.isArray(field)) return [...new Set(field.map(String))].sort();
    if (typeof field !== 'string') return field;
    const text = field.trim().replace(/\s+/g, ' ');
    return key === 'responseDeadline' || key === 'postedDate' ? (new Date(text).toJSON() ?? text) : text;
  };
  return Object.fromEntries(Object.entries(fields).map(([key, field]) => [key, compared(key, field)]));
}

/** Whether an opportunity from before the aliases is this record's. */
function legacyIdentity(
  workspaceId: string,
  sourceId: string,
  externalId: string,
): { key?: string; reviewReason?: string } {
  // A second row is enough to show that the identity is ambiguous, and then no key is adopted.
  const [match, another] = statements().ofSourceRecord.all({ workspaceId, sourceId, externalId });
  if (another) return { reviewReason: 'Multiple legacy opportunities have the same source identity' };
  if (!match) {
    // An older opportunity may have the bare externalId as its key. If its source is unknown it
    // might be this record's, so a person must look; if its source is known, the record simply
    // gets a new key.
    const namesake = opportunityByKey(workspaceId, externalId);
    const isUnproven = namesake && (namesake.payload?.sourceId ?? 'unknown') === 'unknown';
    return isUnproven ? { reviewReason: 'A legacy opportunity has an unproven source identity' } : {};
  }
  const key = match.dedupKey;
  const holdsKey = and(eq(aliases.workspaceId, workspaceId), eq(aliases.canonicalKey, key));
  // A canonical key belongs to one source record. Adopting one that another alias holds would
  // merge two notices.
  if (getDb().select({ id: aliases.id }).from(aliases).where(holdsKey).get())
    return { reviewReason: 'Legacy key is already assigned to another source identity' };
  const card = getDb()
    .select({ payload: feedItems.payload })
    .from(feedItems)
    .where(
      and(
        eq(feedItems.workspaceId, workspaceId),
        eq(feedItems.recordType, 'rfp_opportunity'),
        eq(feedItems.dedupKey, key),
      ),
    )
    .get();
  // Having no card is no objection, but a card that names another source or id is.
  return card && (card.payload?.sourceId !== sourceId || card.payload.externalId !== externalId)
    ? { reviewReason: 'Legacy card and opportunity identities disagree' }
    : { key };
}

/**
 * Zero and false count as present; only null, undefined, an empty string and an empty array do
 * not.
 */
export const isPresent = (field: unknown) =>
  field != null && field !== '' && !(Array.isArray(field) && !field.length);

/** A thinner sighting never blanks what an earlier one told. */
export function recordSighting(workspaceId: string, seen: Fields & { sourceId: string; externalId: string }) {
  const { sourceId, externalId } = seen;
  const known = statements().alias.get({ workspaceId, sourceId, externalId });
  // The merge starts from a copy of what is already known, so a field that the new sighting lacks
  // survives.
  const fieldsJson: Fields = { ...known?.fieldsJson };
  for (const [key, field] of Object.entries(seen)) {
    // "Untitled" is a filler and must not replace a real title. A blank value is stored only where
    // the key does not exist yet, and undefined is not stored.
    const isTold = isPresent(field) && !(key === 'title' && field === 'Untitled');
    if (isTold || (field !== undefined && !(key in fieldsJson))) fieldsJson[key] = field;
  }
  // Older opportunities are consulted on the first sighting only; after that the alias itself
  // holds the key.
  const legacy = known ? {} : legacyIdentity(workspaceId, sourceId, externalId);
  // Set before the hash is taken, so it is part of the content. It stays through later merges and
  // becomes ambiguous_identity in the assessment, which prevents qualification.
  if (legacy.reviewReason) fieldsJson.identityReviewReason = legacy.reviewReason;

  const contentHash = hashJson(comparisonFields(fieldsJson));
  // The first sighting has no earlier hash and gets revision 1. A repeat with the same meaning
  // keeps the number, and a change adds one, which makes judgments of the former revision stale.
  const revision = (known?.revision ?? 0) + (contentHash === known?.contentHash ? 0 : 1);
  // The new key is hashed from the identity alone and never from the content, so a changed title
  // cannot move it.
  const canonicalKey =
    known?.canonicalKey ?? legacy.key ?? `rfp:${hashJson([workspaceId, sourceId, externalId])}`;
  const updatedAt = timestamp();
  const content = { fieldsJson, contentHash, revision, updatedAt };
  // The update leaves the identity and the key alone. It runs even when the hash is the same, so
  // the latest spelling and time are kept.
  if (known) getDb().update(aliases).set(content).where(eq(aliases.id, known.id)).run();
  else {
    const identity = { id: generateId(), workspaceId, sourceId, externalId, canonicalKey };
    getDb()
      .insert(aliases)
      .values({ ...identity, ...content, createdAt: updatedAt })
      .run();
  }
  return { canonicalKey, ...content };
}
