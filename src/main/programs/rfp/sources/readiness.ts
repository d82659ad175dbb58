/** Whether the sources of bids can be searched now. It is answered from what is known, and waits for nobody. */
import { and, eq, type SQL } from 'drizzle-orm';
import {
  getNamedCredential,
  getWorkspaceLevelSourceCredential,
  isPlatformManagedSource,
  managedSourceProblem,
  refreshManagedGovconConfig,
  refreshManagedHigherGovConfig,
  sourceCredentialName,
} from '#main/connections/index.ts';
import { getDb, playbookSources as rows } from '#main/db/index.ts';
import {
  RFP_ROLE_SOURCE,
  type RfpBlockedReason,
  type RfpReadiness,
  type RfpSourceReadiness,
} from '#shared/rfp/index.ts';
import {
  KEYLESS_RFP_SOURCES,
  retiredRfpSourceReplacement,
  RFP_APIS_MCP_ID,
  RFP_SOURCE_META,
  rfpSourceCredentialFieldKeys,
  rfpSourceMeta,
} from '#shared/rfpSources.ts';

const GOVCON = RFP_ROLE_SOURCE.federal;

/** What is the least work to put right comes first. */
const REASON_ORDER: readonly RfpBlockedReason[] = [
  'signed_out',
  'status_unreachable',
  'managed_disabled',
  'missing_key',
];

/**
 * One sentence for each status and each reason. `unavailable` has none of its own, because its
 * reason supplies the sentence.
 */
const DETAILS: Record<Exclude<RfpSourceReadiness['status'], 'unavailable'> | RfpBlockedReason, string> = {
  keyless: 'Ready. It needs no key.',
  byo: 'Ready, with your own key.',
  managed: 'Ready, through your Tavrin account.',
  missing_key: 'Add your key to search this source.',
  managed_disabled: "Your account doesn't include this source right now. Add your own key to search it.",
  status_unreachable: "Tavrin couldn't check whether your account includes this source. Check again.",
  signed_out: 'Sign in to search this source through your account, or add your own key.',
};

/**
 * Rows may still name a retired source. They are read as its replacement, and any other id stays
 * as it is.
 */
const currentId = (sourceTypeId: string) => retiredRfpSourceReplacement(sourceTypeId) ?? sourceTypeId;

/**
 * `owner` narrows the rows to a playbook or to a workspace. The row's id is kept because a
 * playbook's own key is stored under a name made from it.
 */
const enabledRows = (owner: SQL) =>
  getDb()
    .select({ id: rows.id, sourceTypeId: rows.sourceTypeId })
    .from(rows)
    .where(and(owner, eq(rows.mcpId, RFP_APIS_MCP_ID), eq(rows.enabled, true)))
    .all()
    .map(({ id, sourceTypeId }) => ({ id, sourceTypeId: currentId(sourceTypeId) }));

/**
 * A retired source and its replacement may both be enabled and now bear the same id, hence the
 * set.
 */
const sourceTypesOf = (owner: SQL) => [...new Set(enabledRows(owner).map((row) => row.sourceTypeId))];

const boundRfpSourceTypes = (playbookId: string): string[] => sourceTypesOf(eq(rows.playbookId, playbookId));

/** A key that one playbook keeps for itself counts too: a search of that playbook uses it. */
function byoCredentialPresent(workspaceId: string, mcpId: string, sourceTypeId: string): boolean {
  const fields = rfpSourceCredentialFieldKeys(mcpId, sourceTypeId);
  // One enabled row of this source with the field filled is enough, whichever playbook of the
  // workspace it belongs to.
  const isKeptByPlaybook = (field: string) =>
    enabledRows(eq(rows.workspaceId, workspaceId)).some(
      (row) =>
        row.sourceTypeId === sourceTypeId &&
        getNamedCredential(workspaceId, sourceCredentialName(row.id), field),
    );
  // `every` is true of an empty list, so without the check of the length a source that needs no
  // key would pass as one with the owner's key. Each field is looked for by itself: one may come
  // from the workspace and another from a playbook.
  return (
    fields.length > 0 &&
    fields.every(
      ({ key }) =>
        getWorkspaceLevelSourceCredential(workspaceId, mcpId, sourceTypeId, key) || isKeptByPlaybook(key),
    )
  );
}

/**
 * The order of the checks is the order of preference: no key needed, then the owner's key, then
 * the account. The owner's key therefore makes a source ready even while the account has a problem
 * with it.
 */
function resolveRfpSourceReadinessOne(
  workspaceId: string,
  mcpId: string,
  sourceTypeId: string,
): RfpSourceReadiness {
  const source = { mcpId, sourceTypeId, ...rfpSourceMeta(sourceTypeId) };
  const ready = (status: 'keyless' | 'byo' | 'managed') => ({
    ...source,
    status,
    reason: null,
    detail: DETAILS[status],
  });
  if (rfpSourceCredentialFieldKeys(mcpId, sourceTypeId).length === 0) return ready('keyless');
  if (byoCredentialPresent(workspaceId, mcpId, sourceTypeId)) return ready('byo');
  // Asking also brings the account service's switch up to date, in the background.
  const reason = isPlatformManagedSource(mcpId, sourceTypeId)
    ? managedSourceProblem(mcpId, sourceTypeId)
    : 'missing_key';
  // No reason means that the account covers the source. Otherwise the reason also picks the
  // sentence for the owner.
  return reason ? { ...source, status: 'unavailable', reason, detail: DETAILS[reason] } : ready('managed');
}

/**
 * One source that can be searched is enough, and then there is no blocked reason, though the
 * others keep theirs in `sources`. An empty list is not searchable and has no reason either.
 */
function resolveRfpReadinessSync(workspaceId: string, sourceTypeIds: readonly string[]): RfpReadiness {
  const sources = sourceTypeIds.map((id) => resolveRfpSourceReadinessOne(workspaceId, RFP_APIS_MCP_ID, id));
  const searchable = sources.some(({ status }) => status !== 'unavailable');
  // Walks the reasons in their order, not the sources. With one source at `missing_key` and
  // another at `signed_out`, the answer is `signed_out`.
  const first = REASON_ORDER.find((reason) => sources.some((source) => source.reason === reason));
  return { sources, searchable, blockedReason: searchable ? null : (first ?? null) };
}

/** The sources that need no key take GovCon's place while it cannot be searched. */
const needsKeyless = (workspaceId: string, bound: readonly string[]): boolean =>
  bound.includes(GOVCON) && !resolveRfpReadinessSync(workspaceId, [GOVCON]).searchable;

/** What the federal collector of a scan searches. */
export const federalRfpSources = (workspaceId: string, playbookId: string): readonly string[] =>
  needsKeyless(workspaceId, boundRfpSourceTypes(playbookId)) ? KEYLESS_RFP_SOURCES : [GOVCON];

/** The first source without a key, where none of them can be searched for want of one. */
export function sourceWithoutKey(workspaceId: string, sourceIds: readonly string[]): string | undefined {
  // An id that is not among the known sources does not count as missing a key, so a single one
  // makes the whole answer undefined.
  const isMissing = (id: string) =>
    RFP_SOURCE_META.has(id) &&
    resolveRfpSourceReadinessOne(workspaceId, RFP_APIS_MCP_ID, id).reason === 'missing_key';
  // For an empty list `every` is true, but its first element is undefined, so the answer is the
  // same as when nothing is missing.
  return sourceIds.every(isMissing) ? sourceIds[0] : undefined;
}

function workspaceRfpSourceTypes(workspaceId: string): string[] {
  const bound = sourceTypesOf(eq(rows.workspaceId, workspaceId));
  // A workspace that has enabled no source is shown all the known ones.
  if (bound.length === 0) return [...RFP_SOURCE_META.keys()];
  // Here the sources without a key are added beside GovCon, so its own problem stays visible;
  // `federalRfpSources` puts them in its place instead. The set drops those that were bound
  // already.
  return needsKeyless(workspaceId, bound) ? [...new Set([...bound, ...KEYLESS_RFP_SOURCES])] : bound;
}

export const rfpSourceHealth = (workspaceId: string): RfpReadiness =>
  resolveRfpReadinessSync(workspaceId, workspaceRfpSourceTypes(workspaceId));

export async function refreshRfpSourceHealth(workspaceId: string): Promise<RfpReadiness> {
  // Both refreshes run side by side, and both must end before the state is read, or the answer
  // would rest on the old one. If either rejects, so does this call.
  await Promise.all([refreshManagedGovconConfig(), refreshManagedHigherGovConfig()]);
  return rfpSourceHealth(workspaceId);
}
