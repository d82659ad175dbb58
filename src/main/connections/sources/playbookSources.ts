/*
 * Keeps the sources of playbooks as database rows and their keys as named credentials, apart from
 * each other. Creating and updating take the same path: addresses in the settings and the names of
 * the key fields are checked first, then the row is written and the keys are stored inside a
 * transaction. Keys exist on two levels, for one source or for a whole workspace, and a test
 * search prefers the source's own. Rows are parsed with the shared schema on their way out, so a
 * malformed one throws instead of reaching the caller.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbookSources, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  PlaybookSourceSchema,
  type PlaybookSource,
  type PlaybookSourceCreate,
  type PlaybookSourceUpdate,
} from '#shared/schemas/playbookSource.ts';
import { withoutBlanks } from '#shared/withoutBlanks.ts';
import {
  deleteNamedCredential,
  getNamedCredential,
  storeNamedCredential,
} from '../vault/namedCredentials.ts';
import {
  deleteSourceCredentials,
  getWorkspaceLevelSourceCredential,
  sourceCredentialName,
  workspaceCredentialName,
  workspaceSourceCredentialNames,
} from './sourceCredentials.ts';
import {
  findConnectionForMcp,
  pingSearchRfps,
  resolveSourceCredentialFieldKeys,
  type SourcePing,
} from './sourceServers.ts';

export function listPlaybookSources(playbookId: string): PlaybookSource[] {
  return getDb()
    .select()
    .from(playbookSources)
    .where(eq(playbookSources.playbookId, playbookId))
    .all()
    .map((row) => PlaybookSourceSchema.parse(row));
}

function requireSource(id: string): PlaybookSource {
  const row = getDb().select().from(playbookSources).where(eq(playbookSources.id, id)).get();
  if (!row) throw new Error('Source not found');
  return PlaybookSourceSchema.parse(row);
}

/** Adds a source to a playbook. Its keys go to the vault. */
export async function createPlaybookSource({
  credentials,
  ...source
}: PlaybookSourceCreate): Promise<PlaybookSource> {
  // Both checks come before the transaction, since the second may have to ask the service and the
  // transaction's callback is synchronous.
  assertPublicAddresses(source.configJson);
  await assertCredentialFields(source, credentials);
  const id = generateId();
  const now = timestamp();
  return getDb().transaction((tx) => {
    const row = tx
      .insert(playbookSources)
      .values({ ...source, id, createdAt: now, updatedAt: now })
      .returning()
      .get();
    // Needs the id that was generated above, because the keys' name is built from it. A throw here
    // or in the parse below rolls the new row back.
    storeOwnKeys(source.workspaceId, id, credentials);
    return PlaybookSourceSchema.parse(row);
  });
}

/**
 * Credentials are optional: without them the field check returns at once, so settings can be
 * changed even while the service has no connection.
 */
export async function updatePlaybookSource({
  id,
  credentials = {},
  ...changes
}: PlaybookSourceUpdate): Promise<PlaybookSource> {
  const source = requireSource(id);
  assertPublicAddresses(changes.configJson);
  await assertCredentialFields(source, credentials);
  return getDb().transaction((tx) => {
    const row = tx
      .update(playbookSources)
      .set({ ...changes, updatedAt: timestamp() })
      .where(eq(playbookSources.id, id))
      .returning()
      .get();
    storeOwnKeys(source.workspaceId, id, credentials);
    return PlaybookSourceSchema.parse(row);
  });
}

export function deletePlaybookSource(id: string): void {
  // Read first because the workspace is needed to find the keys. An unknown id throws here, before
  // anything is removed.
  const { workspaceId } = requireSource(id);
  deleteSourceCredentials(workspaceId, id);
  getDb().delete(playbookSources).where(eq(playbookSources.id, id)).run();
}

/** Removes the keys of a playbook's sources. For before the playbook goes, and its sources with it. */
export function deletePlaybookSourceCredentials(playbookId: string): void {
  // The rows supply the ids from which the keys' names are built, so this finds nothing once they
  // are gone.
  for (const { id, workspaceId } of listPlaybookSources(playbookId)) deleteSourceCredentials(workspaceId, id);
}

/** Searches the source with its stored keys. */
export async function testPlaybookSource(id: string): Promise<SourcePing> {
  const { workspaceId, mcpId, sourceTypeId, recipeId, configJson } = requireSource(id);
  const connection = findConnectionForMcp(mcpId);
  if (!connection) return { ok: false, error: 'The service that reads this source is not set up yet.' };
  const credentials: Record<string, string> = {};
  for (const { key } of await resolveSourceCredentialFieldKeys(connection.id, mcpId, sourceTypeId)) {
    // An empty own key counts as missing and falls back to the workspace's. A field with neither
    // is left out of the search.
    const value =
      getNamedCredential(workspaceId, sourceCredentialName(id), key) ||
      getWorkspaceLevelSourceCredential(workspaceId, mcpId, sourceTypeId, key);
    if (value) credentials[key] = value;
  }
  return pingSearchRfps(connection, sourceTypeId, credentials, recipeId, configJson);
}

export interface WorkspaceSourceKeys {
  workspaceId: string;
  mcpId: string;
  sourceTypeId: string;
  credentials: Record<string, string>;
}

/** Keeps keys with which every playbook of the workspace may read a source. */
export async function storeWorkspaceSourceKeys(keys: WorkspaceSourceKeys): Promise<void> {
  const { workspaceId, mcpId, sourceTypeId, credentials } = keys;
  await assertCredentialFields(keys, credentials);
  const name = workspaceCredentialName(mcpId, sourceTypeId);
  getDb().transaction(() => {
    for (const [field, value] of Object.entries(credentials)) {
      storeNamedCredential(workspaceId, name, field, withoutBlanks(value));
    }
  });
}

/** Also under the names of earlier versions, where they would be found again. */
export function deleteWorkspaceSourceKeys({
  workspaceId,
  mcpId,
  sourceTypeId,
}: Omit<WorkspaceSourceKeys, 'credentials'>): void {
  for (const name of workspaceSourceCredentialNames(mcpId, sourceTypeId)) {
    deleteNamedCredential(workspaceId, name);
  }
}

function storeOwnKeys(workspaceId: string, id: string, credentials: Record<string, string>): void {
  for (const [field, value] of Object.entries(credentials)) {
    storeNamedCredential(workspaceId, sourceCredentialName(id), field, withoutBlanks(value));
  }
}

/** A key under a field that the source does not read would do nothing. */
async function assertCredentialFields(
  { mcpId, sourceTypeId }: { mcpId: string; sourceTypeId: string },
  credentials: Record<string, string>,
): Promise<void> {
  const given = Object.keys(credentials);
  // Saving without keys needs no connection, so a source can be added before its service is set
  // up.
  if (given.length === 0) return;
  const connection = findConnectionForMcp(mcpId);
  if (!connection) throw new Error('Connect the service that reads this source first, then enter its key.');
  const fields = await resolveSourceCredentialFieldKeys(connection.id, mcpId, sourceTypeId);
  // If the source takes `apiKey` and the caller gives `apiKey` and `pass`, this finds `pass`, and
  // the call fails before anything is stored.
  const unknown = given.find((key) => !fields.some((field) => field.key === key));
  if (unknown) throw new Error(`This source takes no "${unknown}".`);
}

/** Settings may come with a shared playbook: they must not lead the reader into the owner's own network. */
function assertPublicAddresses(settings: Record<string, unknown> | null | undefined): void {
  for (const value of Object.values(settings ?? {})) {
    const host = typeof value === 'string' ? URL.parse(value)?.hostname : undefined;
    if (host && /^[\d.]+$/.test(host) && !publicSourceAddress(host)) {
      throw new Error(`${host} is not an address on the internet, so no source can be read there.`);
    }
  }
}

/** Whether an address is an IPv4 address that anybody on the internet can reach. Blocks count as a whole. */
export function publicSourceAddress(address: string): boolean {
  const numbers = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/.exec(address)?.slice(1).map(Number);
  if (!numbers || numbers.some((number) => number > 255)) return false;
  const [a = 0, b = 0] = numbers;
  switch (a) {
    case 0:
    case 10:
    case 127:
      return false;
    case 100:
      return b < 64 || b > 127;
    case 169:
      return b !== 254;
    case 172:
      return b < 16 || b > 31;
    case 192:
      return b !== 0 && b !== 168;
    case 198:
      return b !== 18 && b !== 19 && b !== 51;
    case 203:
      return b !== 0;
    default:
      // Refuses everything from 224 upwards, which holds the multicast and reserved ranges.
      return a < 224;
  }
}
