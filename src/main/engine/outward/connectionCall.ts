import { eq } from 'drizzle-orm';
import {
  BROWSER_INTEGRATION_ID,
  getIntegrationId,
  mcpBridge,
  qualifiedToolName,
  looksSensitive,
} from '#main/connections/index.ts';
import type { RoomScope } from '#main/contracts/agents.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { mailboxAddress } from '#main/plans/index.ts';
import { redactValue, whoGets } from '#main/runtime/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import {
  mayMoveMoney,
  type AboutTool,
  type ActFacts,
  type ApprovalPresentationInput,
  type Standing,
} from '#shared/approval/index.ts';
import type { StoredArtifact } from '#main/documents/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { isReadOnlySideEffect, type SideEffectType } from '#shared/schemas/toolContract.ts';

import type { AttachedDocuments } from './attachedDocuments.ts';
import { isGrave, targetOf } from './callTargets.ts';
import type { EarlyApproval } from './repeatWaitingCall.ts';
import { saysItChanges } from './saysItChanges.ts';

export type ToolArgs = Record<string, unknown>;

/** How a connection's tool is called, and what the owner has allowed beforehand. */
export interface DispatchOptions extends Pick<
  ToolExecutionContext,
  'workspaceId' | 'signal' | 'emit' | 'trace' | 'inputGate' | 'isGivenAddress'
> {
  /** Who calls. */
  agentId?: string | undefined;
  runId?: string | undefined;
  sessionId?: string | undefined;
  /** The chat outside all runs for which this is done, also by a helper. */
  chatId?: string | undefined;
  /** Nothing that is said here may be stored. */
  incognito?: boolean | undefined;
  roomScope?: RoomScope | undefined;
  /** All tools that ask. */
  autoApproveTools?: boolean | undefined;
  /** By their own or their qualified names. */
  autoApprovedToolNames?: readonly string[] | undefined;
  /** This very call, by the owner, a moment ago. */
  approved?: boolean | undefined;
  earlyApproval?: EarlyApproval | undefined;
  /** Left out, the owner is. */
  whoIsThere?: Pick<Standing, 'isOwnerHere' | 'canAsk' | 'hasOutsideText'> | undefined;
  maxRetries?: number | undefined;
  /** The conversation with which the agent goes on after a stop. */
  history?: readonly LlmMessage[] | undefined;
  /** What the steps of the run's plan that call this tool say of its arguments. All others are left open. */
  plannedCalls?: readonly ToolArgs[] | undefined;
  /** The plan is in the owner's words, or he has approved them. */
  isOwnersPlan?: boolean | undefined;
  /** From a secret in the arguments to what the owner and the records see of it. */
  secrets?: ReadonlyMap<string, string> | undefined;
  /** A document that the caller may send along, by its id. */
  findDocument?: ((id: string) => StoredArtifact | undefined) | undefined;
  /** Called before each hand-over to the service. */
  onDispatchStarted?: (() => void) | undefined;
}

/** What the browser knows of a call beyond its arguments, which say little without the page. */
export interface PageRuling {
  /** It stays within the websites on which the owner lets agents act. */
  isAllowed: boolean;
  /** Why the owner is asked. */
  reason: string | undefined;
  masked: ToolArgs;
  /** Undefined when the owner's changes leave open where a password belongs. */
  unmask(edited: ToolArgs): ToolArgs | undefined;
  card: Pick<ApprovalPresentationInput, 'allowedHosts' | 'offSiteHost' | 'elementName' | 'known'>;
  /** Of an action that may commit something: by what it is known again. */
  commit: ToolArgs | undefined;
  /** Asked once the call is allowed. Answers why it must not leave after all. */
  lastCheck(approval: { byOwner: boolean }): Promise<string | undefined>;
}

export interface ConnectionCall {
  connectionId: string;
  /** The server's own name of the tool. */
  toolName: string;
  qualifiedName: string;
  input: ToolArgs;
  /** The worst, when nothing says what the tool does. */
  sideEffect: SideEffectType;
  /** Doing it again has no further effect. */
  isIdempotent: boolean;
  /** All else that decides whether the owner is asked, on every road. */
  act: ActFacts;
  /** Asks the owner every time. */
  forceConfirm: boolean;
  connectionName: string;
  integrationId: string | undefined;
  /** Whose mailbox it was when the call was made, where it is one. */
  account?: string | undefined;
  attached?: AttachedDocuments;
  page?: PageRuling;
}

const readConnection = (connectionId: string) =>
  getDb()
    .select({ name: connections.name, config: connections.config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();

export const isBrowserConnection = (connectionId: string): boolean =>
  getIntegrationId(readConnection(connectionId)?.config) === BROWSER_INTEGRATION_ID;

/** To be asked once the connection is there: before that nothing is known of its tools. */
export function describeCall(
  connectionId: string,
  toolName: string,
  input: ToolArgs,
  {
    workspaceId,
    secrets,
    plannedCalls,
    isOwnersPlan,
  }: Pick<DispatchOptions, 'workspaceId' | 'secrets' | 'plannedCalls' | 'isOwnersPlan'>,
): ConnectionCall {
  const row = readConnection(connectionId);
  const qualifiedName = qualifiedToolName(connectionId, toolName);
  const declared = mcpBridge.getMcpToolSideEffects(qualifiedName) ?? 'destructive';
  const sideEffect = isReadOnlySideEffect(declared) && saysItChanges(input) ? 'destructive' : declared;
  const schema = mcpBridge.getMcpToolSchema(connectionId, toolName) ?? undefined;
  const reaches = whoGets({ workspaceId, toolName, sideEffects: sideEffect, args: input, schema });
  // Whom a message reaches is never left to what was read.
  const openSteps = isOwnersPlan && reaches === undefined ? plannedCalls : [];
  const acts = !isReadOnlySideEffect(sideEffect);
  const isSent = sideEffect === 'external_send';
  const use = { tool: qualifiedName, input: redactValue(input, secrets), isSent };
  return {
    connectionId,
    toolName,
    qualifiedName,
    input,
    sideEffect,
    isIdempotent: mcpBridge.getMcpToolContract(qualifiedName)?.isIdempotent ?? false,
    act: {
      reaches,
      ...(acts && { target: targetOf({ workspaceId, ...use }, openSteps), isGrave: isGrave(use) }),
    },
    // Who allows messages has not allowed that they give away his passwords.
    forceConfirm:
      mcpBridge.isToolForceConfirm(connectionId, toolName) ||
      // Money is never allowed in general, and a service may call its payments anything.
      (acts && mayMoveMoney(toolName, input, aboutTool(connectionId, qualifiedName))) ||
      (reaches !== undefined && tellsSecret(input, secrets)),
    connectionName: row?.name ?? connectionId,
    integrationId: getIntegrationId(row?.config) ?? undefined,
    account: mailboxAddress(connectionId),
  };
}

const aboutTool = (connectionId: string, qualifiedName: string): AboutTool => ({
  description: mcpBridge.findMcpToolEntry(qualifiedName)?.description,
  besides: mcpBridge.getToolsForConnection(connectionId).map(({ name }) => name),
});

/** Whether a secret stands among words that people will read, and not in a field that is there for it. */
function tellsSecret(value: unknown, secrets: ReadonlyMap<string, string> | undefined): boolean {
  if (!secrets?.size) return false;
  if (Array.isArray(value)) return value.some((item) => tellsSecret(item, secrets));
  if (!isRecord(value)) return typeof value === 'string' && redactValue(value, secrets) !== value;
  return Object.entries(value).some(([name, field]) => !looksSensitive(name) && tellsSecret(field, secrets));
}
