import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { eq } from 'drizzle-orm';
import { browserHost } from '#main/contracts/browserHost.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { isTimeout, NeedsOwnerError, ServerWordsError } from '../errors/errorFacts.ts';
import { findTemplate } from '../../catalog/integrationCatalog.ts';
import { BROWSER_INTEGRATION_ID } from '#shared/integrationTemplate.ts';
import { checkedVersion } from '../../packages/checkedVersion.ts';
import type { BridgeState } from '../bridgeState.ts';
import { orAborted } from '../lifetime.ts';
import { assertCommandExists, programBehind } from './assertCommandExists.ts';
import { readBuiltinInputs } from './builtinEnv.ts';
import { ensureStdioSpawnApproved } from './commandApproval.ts';
import { installedProgram } from './installedProgram.ts';
import { LocalServerTransport, type LocalServer } from './LocalServerTransport.ts';
import { openRemoteClient } from './openRemoteClient.ts';
import { remoteFetch } from './remoteFetch.ts';
import { parseRemoteUrl } from './remoteTransport.ts';
import { resolveBuiltinSpawn } from './resolveBuiltinSpawn.ts';
import { shakeHands, type Attempt } from './shakeHands.ts';
import { assertNotShellInterpreter } from './shellInterpreters.ts';
import { attachStderrInterceptor, reasonIn } from './stderrLines.ts';
import { buildStdioEnv } from './stdioEnv.ts';

interface OpenOptions {
  interactive: boolean;
  /** Renew the tokens of a remote server first, although they may still be good. */
  refreshTokens: boolean;
}

/** Reaches a connection's server the way its configuration says. */
export async function openClient(
  state: BridgeState,
  connectionId: string,
  config: ConnectionConfig,
  options: OpenOptions,
  attempt: Attempt,
): Promise<Client> {
  switch (config.transport) {
    case 'stdio': {
      const { command, args, env } = config;
      assertNotShellInterpreter(command, args, env);
      await assertCommandExists(command);
      assertNotShellInterpreter(await programBehind(command, buildStdioEnv(env)), args);
      const request = { connectionId, connectionName: connectionName(connectionId), command, args, env };
      await orAborted(ensureStdioSpawnApproved(request), attempt.signal);
      return openLocal(state, connectionId, { command, args, env: buildStdioEnv(env) }, attempt);
    }
    case 'http': {
      const options = { requestInit: { headers: config.headers }, fetch: remoteFetch };
      return shakeHands(new StreamableHTTPClientTransport(parseRemoteUrl(config.url), options), attempt);
    }
    case 'remote':
      return openRemoteClient(connectionId, config, options.refreshTokens, attempt);
    case 'builtin':
      return openBuiltin(state, connectionId, config.integrationId, options, attempt);
  }
}

async function openBuiltin(
  state: BridgeState,
  connectionId: string,
  integrationId: string,
  options: OpenOptions,
  attempt: Attempt,
): Promise<Client> {
  if (integrationId === BROWSER_INTEGRATION_ID) {
    // Waited for even when the attempt is given up: whoever disconnects ends the host only after that.
    return shakeHands(await browserHost.createBrowserHostTransport(connectionId), attempt);
  }
  const template = findTemplate(integrationId);
  if (!template) throw new NeedsOwnerError(`Unknown integration: ${integrationId}`);
  const { env, extraArgs } = await readBuiltinInputs(connectionId, template);
  attempt.secrets.addValues(env);
  let plan = resolveBuiltinSpawn(template, extraArgs, env);
  // Before anything is looked up, or asked, for a program that could not be started.
  if (!plan.bundled) await assertCommandExists(plan.command);
  const version = await orAborted(
    checkedVersion(connectionId, template, options.interactive),
    attempt.signal,
  );
  if (version) {
    plan = resolveBuiltinSpawn(template, extraArgs, env, version);
    await assertCommandExists(plan.command);
  }
  return openLocal(state, connectionId, plan, attempt);
}

async function openLocal(
  state: BridgeState,
  connectionId: string,
  server: LocalServer,
  attempt: Attempt,
): Promise<Client> {
  const transport = new LocalServerTransport(await installedProgram(server));
  attachStderrInterceptor(state, transport.stderr, connectionId, attempt.secrets);
  try {
    return await shakeHands(transport, attempt);
  } catch (error) {
    const reason = reasonIn(state.stderrTail.get(connectionId) ?? []);
    const isLate = isTimeout(error);
    const hasStopped = /connection closed/i.test(String(error));
    if (attempt.signal.aborted || !(hasStopped || (isLate && reason))) throw error;
    const what = isLate ? 'was not ready in time' : 'stopped before it was ready';
    throw new ServerWordsError(`The server ${what}${reason ? `: ${reason}` : ' and did not say why.'}`, {
      cause: error,
    });
  }
}

const connectionName = (connectionId: string): string | undefined =>
  getDb().select({ name: connections.name }).from(connections).where(eq(connections.id, connectionId)).get()
    ?.name;
