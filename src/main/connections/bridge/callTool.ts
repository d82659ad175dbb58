import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { CallToolResult, ContentBlock } from '@modelcontextprotocol/sdk/types.js';
import { flushToDisk } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { templateFor } from '../catalog/integrationCatalog.ts';
import { getMcpToolAnnotations } from '../tools/toolLookups.ts';
import { assertCallAllowed } from './assertCallAllowed.ts';
import type { BridgeState } from './bridgeState.ts';
import { logConnectionEvent } from './callLog.ts';
import { resultText, whileCalling } from './clientCalls.ts';
import { connect } from './connect.ts';
import { readConnectionConfig } from './connectionConfig.ts';
import { errorText } from './errors/errorFacts.ts';
import { isServiceFailure, recordServiceAnswer, recordServiceFailure } from './health/serviceDegradation.ts';
import { callRefused, signInEnded } from './health/tokenRefresh.ts';
import { DEFAULT_CALL_TOOL_MS, MAX_CALL_TOOL_MS, MIN_CALL_TOOL_MS } from './limits.ts';
import { loadProtocol } from './loadProtocol.ts';
import { ReauthRequiredError } from './signIn/reauthRequiredError.ts';

const log = createLogger('mcp-calls');

/** Part of the message with which a call fails whose connection is not up yet. Callers wait and try again. */
export const NOT_YET_CONNECTED = 'not connected';

export interface ToolCallResult {
  content: ContentBlock[];
  /** The tool was called and reported a failure, which its content explains. */
  isError: boolean;
}

type ToolInput = Record<string, unknown>;

/** How long one call may take. `TAVRIN_MCP_CALL_TOOL_TIMEOUT_MS` changes it, within limits. */
export function getMcpCallToolTimeoutMs(): number {
  const wanted = Number.parseInt(process.env.TAVRIN_MCP_CALL_TOOL_TIMEOUT_MS ?? '', 10);
  if (Number.isNaN(wanted)) return DEFAULT_CALL_TOOL_MS;
  return Math.min(Math.max(wanted, MIN_CALL_TOOL_MS), MAX_CALL_TOOL_MS);
}

/** The content of a tool's answer. Fails when the tool reports a failure. */
export async function callTool(
  state: BridgeState,
  connectionId: string,
  toolName: string,
  input: ToolInput,
): Promise<ContentBlock[]> {
  const { content, isError } = await callToolDetailed(state, connectionId, toolName, input);
  if (isError) throw new Error(resultText(content) || `"${toolName}" failed without saying why.`);
  return content;
}

export async function callToolDetailed(
  state: BridgeState,
  connectionId: string,
  toolName: string,
  input: ToolInput,
  signal?: AbortSignal,
): Promise<ToolCallResult> {
  assertCallAllowed(state, connectionId, toolName, input);
  // Before anything is counted: a call that never leaves, such as Home's while a calendar starts, is no error of the service's.
  const client = liveClient(state, connectionId);
  const started = performance.now();
  const finish = (error?: string) => {
    logConnectionEvent(connectionId, toolName, performance.now() - started, error);
    if (error === undefined) return;
    for (const observer of state.toolObservers) observer.callFailed?.(state, connectionId, error);
  };
  try {
    if (getMcpToolAnnotations(state, connectionId, toolName)?.readOnlyHint !== true) flushToDisk();
    const result = await send(state, connectionId, client, toolName, input, signal);
    const isError = result.isError === true;
    const text = isError ? resultText(result.content) : '';
    if (isError && isServiceFailure(text)) recordServiceFailure(state, connectionId, text);
    else recordServiceAnswer(state, connectionId);
    // An answer that comes after the owner has signed in anew says nothing any more.
    if (isSignInRefused(connectionId, text) && state.clients.get(connectionId) === client) {
      signInEnded(connectionId);
    }
    finish(isError ? text : undefined);
    if (!isError) {
      for (const observer of state.toolObservers) {
        observer.callAnswered?.(state, connectionId, toolName, result.content);
      }
    }
    return { content: result.content, isError };
  } catch (error) {
    if (error instanceof ReauthRequiredError) callRefused(error);
    else if (!signal?.aborted && isServiceFailure(error)) recordServiceFailure(state, connectionId, error);
    finish(errorText(error));
    throw error;
  }
}

/** Our own servers renew their sign-in themselves, and stay up when the provider has ended it. */
const isSignInRefused = (connectionId: string, failure: string): boolean =>
  /\binvalid_grant\b/.test(failure) && templateFor(connectionId)?.oauth !== undefined;

async function send(
  state: BridgeState,
  connectionId: string,
  client: Client,
  toolName: string,
  input: ToolInput,
  signal: AbortSignal | undefined,
): Promise<CallToolResult> {
  try {
    return await request(state, client, toolName, input, signal);
  } catch (error) {
    if (!isSessionLost(error)) throw error;
    // The server was started anew and never saw the call, so it may be sent again.
    log.info({ connectionId }, 'Remote server forgot the session — connecting again');
    if (state.clients.get(connectionId) === client) await reconnect(state, connectionId);
    return request(state, liveClient(state, connectionId), toolName, input, signal);
  }
}

/** Not client.callTool(): it fails an answer that is good but differs from the schema the server declared. */
const request = (
  state: BridgeState,
  client: Client,
  name: string,
  input: ToolInput,
  signal: AbortSignal | undefined,
): Promise<CallToolResult> =>
  whileCalling(state, client, async () => {
    const { CallToolResultSchema } = await loadProtocol();
    return client.request(
      { method: 'tools/call', params: { name, arguments: input } },
      CallToolResultSchema,
      {
        timeout: getMcpCallToolTimeoutMs(),
        ...(signal && { signal }),
      },
    );
  });

export function liveClient(state: BridgeState, connectionId: string): Client {
  const client = state.clients.get(connectionId);
  if (client) return client;
  throw new Error(
    `This connection is ${NOT_YET_CONNECTED}. Wait a moment while it starts, or connect it again under Connections.`,
  );
}

/** How remote servers answer for a session that they do not know. Errors of the protocol come from the call. */
const isSessionLost = (error: unknown): boolean => {
  if (error instanceof Error && error.name === 'McpError') return false;
  const text = errorText(error);
  const status = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  const isRefused = status === 404 || status === 400 || /\(HTTP 40[04]\)/.test(text);
  return isRefused && (status === 404 || /session/i.test(text));
};

async function reconnect(state: BridgeState, connectionId: string): Promise<void> {
  const config = readConnectionConfig(connectionId);
  if (config) await connect(state, connectionId, config, { interactive: false });
}
