/** What a new scan looks for. */
import { and, eq, inArray, isNotNull, or, sql } from 'drizzle-orm';
import { getDb, knowledgeEntities as entities } from '#main/db/index.ts';
import { getUserProfile, isVouchedFor } from '#main/knowledge/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { RFP_CONTEXT_CONTRACT, SUBSTRATE_TYPE_MAP, type StateEntityType } from '#shared/knowledge/index.ts';
import {
  MAX_RFP_PRODUCTS_CHARS,
  RFP_REDUCER_ORCHESTRATION,
  RfpScanPreferencesSchema,
  RfpScanProfileSchema,
  type RfpScanPreferences,
  type RfpScanProfile,
} from '#shared/rfp/index.ts';

const MAX_FOCUS_CHARS = 500;
const MAX_RESPONSE_DAYS = 365;

/**
 * Every row is active and was either given an authority or affirmed. Sorting by rowid gives a
 * fixed order, which scanProducts relies on when it takes the first row.
 */
const activeEntities = (workspaceId: string, types: readonly StateEntityType[]) =>
  getDb()
    .select()
    .from(entities)
    .where(
      and(
        eq(entities.workspaceId, workspaceId),
        eq(entities.status, 'active'),
        inArray(entities.type, types),
        or(isNotNull(entities.authority), isNotNull(entities.affirmedAt)),
      ),
    )
    .orderBy(sql`rowid`)
    .all();

/**
 * What the caller said wins, then the stored profile text, then the name of the first matching
 * entity. Trimming comes before each test, so a text of blanks falls through to the next source;
 * null means that none had anything.
 */
export function scanProducts(workspaceId: string, explicit?: string): string | null {
  const said = explicit?.trim() || getUserProfile(workspaceId)?.profileText?.trim();
  if (said) return said;
  const requirement = RFP_CONTEXT_CONTRACT.requirements.find(({ key }) => key === 'products_services');
  const types = requirement?.entityTypes.flatMap((type) => SUBSTRATE_TYPE_MAP[type]) ?? [];
  return activeEntities(workspaceId, types)[0]?.canonicalName.trim() || null;
}

/** A long profile is cut to what a scan takes, and never at the cost of the focus. */
export function withFocus(products: string, focus = ''): string {
  // A blank focus leaves this empty and costs the products nothing. A focus of 600 characters is
  // cut to 500, and with the 25 of its label takes 525 from the room for products.
  const line = focus.trim() && `\n\nFocus for this search: ${focus.trim().slice(0, MAX_FOCUS_CHARS)}`;
  // Either cut can split a surrogate pair, and toWellFormed replaces the half that is left.
  return `${products.slice(0, MAX_RFP_PRODUCTS_CHARS - line.length)}${line}`.toWellFormed();
}

export function confirmedRfpPreferences(
  facts: readonly { type: string; text: string }[],
): RfpScanPreferences {
  // Text that does not match the sentence becomes NaN, which fails the comparison and drops out
  // along with numbers above 365. Policies of 14, 30 and 400 days give 30; no usable policy gives
  // 0.
  const days = facts
    .filter(({ type }) => type === 'bid_policy')
    .map(({ text }) => Number(/^Needs at least (\d+) days to respond to a bid$/.exec(text.trim())?.[1]))
    .filter((n) => n <= MAX_RESPONSE_DAYS);
  return RfpScanPreferencesSchema.parse({ minimumResponseDays: Math.max(0, ...days) });
}

export type ScanSubject = Pick<
  RfpScanProfile,
  'products' | 'originalProducts' | 'searchContext' | 'scheduledBy' | 'origin'
>;

/**
 * The facts are copied into the profile, and the preferences come from the same vouched-for facts,
 * so an unconfirmed bid policy cannot set the minimum. Parsing throws if the result does not fit
 * the schema.
 */
export function newScanProfile(workspaceId: string, subject: ScanSubject): RfpScanProfile {
  const confirmedFacts = activeEntities(workspaceId, ['capability', 'certification', 'bid_policy'])
    .filter(isVouchedFor)
    .map(({ id, type, canonicalName: text, affirmedAt, authorityAt }) => {
      return { id, type, text, confirmedAt: affirmedAt ?? authorityAt };
    });
  return RfpScanProfileSchema.parse({
    ...subject,
    confirmedFacts,
    preferences: confirmedRfpPreferences(confirmedFacts),
    policyVersion: 'shared-qualification-v1',
    identityPolicyVersion: 'source-alias-v1',
    assessmentFormatVersion: 'span-citations-v1',
    ...(getProgramFlag(workspaceId, 'programs.rfpScanReducer') && {
      orchestrationVersion: RFP_REDUCER_ORCHESTRATION,
    }),
  });
}
