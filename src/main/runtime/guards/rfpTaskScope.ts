/*
 * Decides which sources and tools a collector run may use. rfpTaskCapability turns the saved task
 * and scan into a role and its source ids. rfpTaskToolDenial applies them to a single call and
 * filterRfpTaskTools to the list on offer; the two state the tool rules separately, so a change to
 * one belongs in the other too, or a collector is offered tools that it is then refused.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, rfpScans, rfpScanTasks } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { KEYLESS_RFP_SOURCES } from '#shared/rfpSources.ts';
import { bareToolName } from '#shared/toolNames.ts';

/**
 * Only scans whose profile carries this version restrict their collectors.
 */
const ORCHESTRATION = 'parallel-discovery-reducer-v1';
const PUBLIC_WEB = 'public_web';

/** What each collector of a scan searches. */
const ROLE_SOURCE = {
  federal: 'govcon.api',
  state_local: 'highergov.api',
  [PUBLIC_WEB]: 'public-web',
} as const;

/**
 * The order matters where a role is sought by expected sources: if several match, the first key of
 * ROLE_SOURCE wins.
 */
const roles = Object.keys(ROLE_SOURCE) as (keyof typeof ROLE_SOURCE)[];

/** Judging what was found and publishing it is left to the one run that sees the finds of all collectors. */
const REDUCER_ONLY_TOOLS: ReadonlySet<string> = new Set([
  'emit_pack_record',
  'finalize_records',
  'llm_judgment',
  'mark_seen',
  'publish_room_artifact',
  'publish_room_result',
  'render_opportunities_digest',
  'rfp_verify',
]);

/**
 * Bare names, so a tool name must go through bareToolName before it is looked up here.
 */
const WEB_TOOLS: ReadonlySet<string> = new Set(['web_search', 'fetch_web']);
export const API_SEARCH = 'search_rfps';

export const RfpTaskCapabilitySchema = z.object({
  role: z.enum(roles),
  sourceIds: z.array(z.string()).min(1),
});
export type RfpTaskCapability = z.infer<typeof RfpTaskCapabilitySchema>;

/** What the collector of a scan may search; undefined for every other run. */
export function rfpTaskCapability(
  workspaceId: string,
  runId: string | undefined,
): RfpTaskCapability | undefined {
  if (!runId) return undefined;
  // The workspace is matched on both the task and its scan, so a run id from another workspace
  // finds nothing.
  const task = getDb()
    .select({
      sourceRole: rfpScanTasks.sourceRole,
      expectedSources: rfpScanTasks.expectedSources,
      profile: rfpScans.profile,
    })
    .from(rfpScanTasks)
    .innerJoin(rfpScans, eq(rfpScans.id, rfpScanTasks.scanId))
    .where(
      and(
        eq(rfpScanTasks.runId, runId),
        eq(rfpScanTasks.workspaceId, workspaceId),
        eq(rfpScans.workspaceId, workspaceId),
      ),
    )
    .get();
  // Covers a run without a task as well as a scan of another version.
  if (task?.profile.orchestrationVersion !== ORCHESTRATION) return undefined;
  const { sourceRole, expectedSources } = task;
  // A saved role takes precedence, and one that is unknown does not fall back on the expected
  // sources. With no role saved, expected sources of ['public-web'] give 'public_web'.
  const role = sourceRole
    ? roles.find((known) => known === sourceRole)
    : roles.find((known) => expectedSources.includes(ROLE_SOURCE[known]));
  // Thrown because undefined would mean that the run has no restrictions.
  if (!role) throw new Error('Versioned RFP collector has no valid saved source role');
  // Without a key for its own source, the federal collector is given those that need none.
  const keyless = role === 'federal' ? KEYLESS_RFP_SOURCES.filter((id) => expectedSources.includes(id)) : [];
  // Keyless sources replace the role's own and do not add to it. A federal task that expects none
  // of them gets ['govcon.api'].
  return { role, sourceIds: keyless.length > 0 ? keyless : [ROLE_SOURCE[role]] };
}

export interface RfpToolCall {
  workspaceId: string;
  runId: string | undefined;
  toolName: string;
  args: unknown;
}

/** Why a collector may not make the call; undefined when it may. */
export function rfpTaskToolDenial(call: RfpToolCall): string | undefined {
  const capability = rfpTaskCapability(call.workspaceId, call.runId);
  if (!capability) return undefined;
  const { role, sourceIds } = capability;
  const name = bareToolName(call.toolName);
  if (REDUCER_ONLY_TOOLS.has(name)) return `Tool "${name}" is reserved for the code-owned RFP reducer.`;
  if (WEB_TOOLS.has(name) && role !== PUBLIC_WEB) {
    return `Public-web tools are outside the ${role} collector's saved source scope.`;
  }
  // Tools that are neither reserved, nor for the web, nor the API search are open to each role.
  if (name !== API_SEARCH) return undefined;
  if (role === PUBLIC_WEB) return 'The public-web collector cannot call the structured RFP API search.';
  // One foreign source refuses the whole call. A search that names none passes, since every holds
  // for an empty list; prepareCall in rfpCollectorGuard gives such a search its sources.
  return requestedSources(call.args).every((id) => sourceIds.includes(id))
    ? undefined
    : `The ${role} collector may search only ${sourceIds.join(', ')}.`;
}

/**
 * Reads ids given as text or as objects with an id. An entry of another shape is kept as one that
 * matches no source, so that ['govcon.api', 3] is refused and not quietly shortened.
 */
function requestedSources(args: unknown): string[] {
  if (!isRecord(args) || !Array.isArray(args.sources)) return [];
  return args.sources.map((source: unknown) => {
    if (typeof source === 'string') return source;
    return isRecord(source) && typeof source.id === 'string' ? source.id : '';
  });
}

/** The tools that a collector may use; the search says which source it is bound to. */
export function filterRfpTaskTools<Tool extends { name: string; description?: string }>(
  workspaceId: string,
  runId: string | undefined,
  tools: Tool[],
): Tool[] {
  const capability = rfpTaskCapability(workspaceId, runId);
  if (!capability) return tools;
  const ids = capability.sourceIds.join(', ');
  // Tells the model beforehand what prepareCall and rfpTaskToolDenial will do with its sources, so
  // the wording has to follow them.
  const scope = `Managed scan scope: this collector is restricted to ${ids}. If sources is omitted, the host binds it to ${ids}; conflicting or additional sources are rejected.`;
  return tools
    .filter((tool) => {
      const name = bareToolName(tool.name);
      if (REDUCER_ONLY_TOOLS.has(name)) return false;
      // The web collector loses the API search, and the other roles lose the web tools.
      return capability.role === PUBLIC_WEB ? name !== API_SEARCH : !WEB_TOOLS.has(name);
    })
    .map((tool) =>
      bareToolName(tool.name) === API_SEARCH && tool.description
        ? { ...tool, description: `${tool.description}\n\n${scope}` }
        : tool,
    );
}
