/*
 * Checks a tool call against the connection's current row and throws at the first objection. The
 * order is permissions and revocation, catalog exclusions, the owner's switched-off tools, dry-run
 * mode, and last the places that the input leads to. `callToolDetailed` runs this before it looks
 * up a client or starts its log entry, so a refusal is neither logged as a call nor counted as a
 * service failure.
 */
import { eq } from 'drizzle-orm';
import { connections, getDb, isDbAvailable } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { getMcpToolAnnotations } from '../tools/toolLookups.ts';
import { checkToolPermission, isToolExcluded } from '../tools/toolPermissions.ts';
import type { BridgeState } from './bridgeState.ts';
import { reachesPrivatePlace } from './privatePlaces.ts';

/** The owner, or the catalog for them, does not let this tool run. */
export class ToolCallRefusedError extends Error {
  /**
   * Lets a refusal be told from other errors by its name as well as by its class.
   */
  override readonly name = 'ToolCallRefusedError';
}

/**
 * The last check before a call leaves: whoever asks, and whatever was offered before, the owner's latest
 * word counts.
 */
export function assertCallAllowed(
  state: BridgeState,
  connectionId: string,
  toolName: string,
  input: Record<string, unknown>,
): void {
  if (!isDbAvailable()) return;
  const { name, config, revoked, dryRun, grantedPermissions, disabledTools } = connections;
  const row = getDb()
    .select({ name, config, revoked, dryRun, grantedPermissions, disabledTools })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  if (!row) return;
  // The server's annotations serve twice: for the permission check and for the dry-run rule below.
  const annotations = getMcpToolAnnotations(state, connectionId, toolName);
  const permission = checkToolPermission(row.grantedPermissions, annotations, Boolean(row.revoked));
  if (!permission.allowed) throw new ToolCallRefusedError(permission.reason);
  if (isToolExcluded(connectionId, toolName)) {
    throw new ToolCallRefusedError(`"${toolName}" of ${row.name} is not available in Tavrin.`);
  }
  // The list may be null, which switches nothing off. Names are compared exactly, in the form in
  // which the call sends them.
  if (row.disabledTools?.includes(toolName)) {
    throw new ToolCallRefusedError(
      `The owner has switched "${toolName}" of ${row.name} off, so it was not called.`,
    );
  }
  // Only an explicit true passes in dry-run mode; a tool without annotations or without the hint
  // is treated as one that may change something.
  if (row.dryRun && annotations?.readOnlyHint !== true) {
    throw new ToolCallRefusedError(`${row.name} is in dry-run mode, so "${toolName}" was not called.`);
  }
  assertNoPrivatePlace(connectionId, row.config, input);
}

/**
 * Needs only a config and an input, no row or state, so it can be applied apart from the other
 * checks.
 */
export function assertNoPrivatePlace(
  connectionId: string,
  config: ConnectionConfig,
  input: Record<string, unknown>,
): void {
  if (!reachesPrivatePlace(connectionId, config, input)) return;
  throw new ToolCallRefusedError(
    'This was not done: it leads to keys, or to a folder in which programs keep their data, and those are closed to agents. Ask the owner to put what you need into another folder.',
  );
}
