import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { agents, getDb, getSetting, upsertSetting } from '#main/db/index.ts';
import { OrgArmOriginSchema, type OrgArmOrigin } from '#shared/schemas/orgArmPayload.ts';
import { parseStored } from './storedJson.ts';

export const ARM_PROVENANCE_KEY = 'orgArm.agentOrigins';

/** The workspace setting that keeps what was added to it from the organization, by the shared item's id. */
export const ADDED_MAP_KEY = 'org.addedItems';

const EntrySchema = z.strictObject({
  orgId: z.string().min(1),
  userId: z.string().min(1),
  localAgentId: z.string().min(1),
  origin: OrgArmOriginSchema,
});
export type ArmOriginEntry = z.infer<typeof EntrySchema>;
const StateSchema = z.strictObject({ version: z.literal(1), entries: z.array(EntrySchema) });

/** Only what tells where an agent came from; documents are kept as the time of their share alone. */
const AddedAgentSchema = z.object({
  sharedAt: z.string(),
  kind: z.literal('agent'),
  rows: z.object({ agentIds: z.array(z.string()).length(1) }),
});

const readEntries = (workspaceId: string): ArmOriginEntry[] =>
  parseStored(StateSchema, getSetting(workspaceId, ARM_PROVENANCE_KEY))?.entries ?? [];

const keyOf = ({ orgId, userId, localAgentId }: ArmOriginEntry): string =>
  JSON.stringify([orgId, userId, localAgentId]);

/** Remembers where shared agents came from: all of them or none. */
export function recordArmOrigins(workspaceId: string, entries: readonly ArmOriginEntry[]): void {
  const incoming = z.array(EntrySchema).parse(entries);
  const rows = getDb()
    .select({ id: agents.id })
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all();
  const own = new Set(rows.map(({ id }) => id));
  if (incoming.some(({ localAgentId }) => !own.has(localAgentId))) {
    throw new Error('Shared agent does not belong to this workspace');
  }
  const replaced = new Set(incoming.map(keyOf));
  const kept = readEntries(workspaceId).filter(
    (entry) => own.has(entry.localAgentId) && !replaced.has(keyOf(entry)),
  );
  const state = StateSchema.parse({ version: 1, entries: [...kept, ...incoming] });
  upsertSetting(workspaceId, ARM_PROVENANCE_KEY, JSON.stringify(state));
}

export interface SharedItem {
  id: string;
  kind: string;
  sharedAt: string;
}

/** The entries for the agents that a shared item brought; `agentKeys` maps their keys in the package to local ids. */
export function importedArmOrigins(
  orgId: string,
  userId: string,
  { id: sharedId, kind, sharedAt }: SharedItem,
  agentKeys: Readonly<Record<string, string>>,
): ArmOriginEntry[] {
  const sharedKind = OrgArmOriginSchema.shape.sharedKind.safeParse(kind);
  if (!sharedKind.success) return [];
  const brought = Object.entries(agentKeys);
  const relation = kind === 'agent' && brought.length === 1 ? 'root' : 'included';
  return brought.map(([packageAgentKey, localAgentId]) => ({
    orgId,
    userId,
    localAgentId,
    origin: { sharedId, sharedKind: sharedKind.data, sharedAt, packageAgentKey, relation },
  }));
}

/** Agents that were added before their origins were kept, by the shared item's id. */
function legacyImports(workspaceId: string): Map<string, { localAgentId: string; sharedAt: string }> {
  const added = parseStored(z.record(z.string(), z.unknown()), getSetting(workspaceId, ADDED_MAP_KEY)) ?? {};
  const known = new Set(readEntries(workspaceId).map(({ localAgentId }) => localAgentId));
  const imports = new Map<string, { localAgentId: string; sharedAt: string }>();
  for (const [sharedId, entry] of Object.entries(added)) {
    const agent = AddedAgentSchema.safeParse(entry);
    const localAgentId = agent.data?.rows.agentIds[0];
    if (!agent.success || !localAgentId || known.has(localAgentId)) continue;
    imports.set(sharedId, { localAgentId, sharedAt: agent.data.sharedAt });
  }
  return imports;
}

export const hasLegacyArmImports = (workspaceId: string): boolean => legacyImports(workspaceId).size > 0;

/** Where the workspace's agents came from, by their local ids, as far as this organization may know. */
export function armOriginsFor(
  workspaceId: string,
  orgId: string,
  userId: string,
  catalog: readonly { id: string; kind: string }[] = [],
): Map<string, OrgArmOrigin> {
  const origins = new Map(
    readEntries(workspaceId)
      .filter((entry) => entry.orgId === orgId && entry.userId === userId)
      .map(({ localAgentId, origin }) => [localAgentId, origin]),
  );
  const imports = legacyImports(workspaceId);
  for (const { id: sharedId, kind } of catalog) {
    const added = kind === 'agent' ? imports.get(sharedId) : undefined;
    if (!added) continue;
    const { localAgentId, sharedAt } = added;
    const origin = OrgArmOriginSchema.safeParse({
      sharedId,
      sharedKind: 'agent',
      sharedAt,
      packageAgentKey: null,
      relation: 'root',
    });
    if (origin.success) origins.set(localAgentId, origin.data);
  }
  return origins;
}
