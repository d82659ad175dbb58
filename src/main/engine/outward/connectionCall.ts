import { eq } from 'drizzle-orm';
import { getIntegrationId, mcpBridge, qualifiedToolName } from '#main/connections/index.ts';
import type { RoomScope } from '#main/contracts/agents.ts';
import { connections, getDb } from '#main/db/index.ts';
import { reachesPeople } from '#main/runtime/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { tellsSecret } from './tellsSecret.ts';

export type ToolArgs = Record<string, unknown>;

/** How a connection's tool is called, and what the owner has allowed beforehand. */
export interface DispatchOptions extends Pick<
  ToolExecutionContext,
  'workspaceId' | 'signal' | 'emit' | 'trace' | 'inputGate'
> {
  /** Who calls. */
  agentId?: string | undefined;
  runId?: string | undefined;
  sessionId?: string | undefined;
  roomScope?: RoomScope | undefined;
  /** All tools that ask. */
  autoApproveTools?: boolean | undefined;
  /** By their own or their qualified names. */
  autoApprovedToolNames?: readonly string[] | undefined;
  /** This very call, a moment ago: by the owner, or by a rule where nobody can answer. */
  approved?: boolean | undefined;
  /** Nobody can answer. */
  unattended?: boolean | undefined;
  /** From the tool's contract: false when doing it again may have a further effect. */
  isIdempotent?: boolean | undefined;
  maxRetries?: number | undefined;
  /** From a secret in the arguments to what the owner and the records see of it. */
  secrets?: ReadonlyMap<string, string> | undefined;
  /** Called before each hand-over to the service. */
  onDispatchStarted?: (() => void) | undefined;
}

export interface ConnectionCall {
  connectionId: string;
  /** The server's own name of the tool. */
  toolName: string;
  qualifiedName: string;
  input: ToolArgs;
  /** The worst, when nothing says what the tool does. */
  sideEffect: SideEffectType;
  /** Asks the owner every time. */
  forceConfirm: boolean;
  connectionName: string;
  integrationId: string | undefined;
}

export function describeCall(
  connectionId: string,
  toolName: string,
  input: ToolArgs,
  secrets: DispatchOptions['secrets'],
): ConnectionCall {
  const { name, config } = connections;
  const row = getDb()
    .select({ name, config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  const qualifiedName = qualifiedToolName(connectionId, toolName);
  const sideEffect = mcpBridge.getMcpToolSideEffects(qualifiedName) ?? 'destructive';
  return {
    connectionId,
    toolName,
    qualifiedName,
    input,
    sideEffect,
    // Who allows messages has not allowed that they give away his passwords.
    forceConfirm:
      mcpBridge.isToolForceConfirm(connectionId, toolName) ||
      (reachesPeople(toolName, sideEffect, input) && tellsSecret(input, secrets)),
    connectionName: row?.name ?? connectionId,
    integrationId: getIntegrationId(row?.config) ?? undefined,
  };
}
