import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { findTemplate } from '../../catalog/integrationCatalog.ts';
import { isRemoteIntegration } from '../../catalog/integrationTemplate.ts';
import { BROWSER_INTEGRATION_ID } from '../../catalog/localTemplates.ts';
import { checkedVersion } from '../../packages/checkedVersion.ts';
import type { BridgeState } from '../bridgeState.ts';
import { orAborted } from '../lifetime.ts';
import { assertCommandExists } from './assertCommandExists.ts';
import { createBrowserHostTransport } from './browserHostTransport.ts';
import { readBuiltinInputs } from './builtinEnv.ts';
import { assertNotShellInterpreter, ensureStdioSpawnApproved } from './commandApproval.ts';
import { LocalServerTransport, type LocalServer } from './LocalServerTransport.ts';
import { openRemoteClient, type RemoteOptions } from './openRemoteClient.ts';
import { remoteFetch } from './remoteFetch.ts';
import { parseRemoteUrl } from './remoteTransport.ts';
import { resolveBuiltinSpawn } from './resolveBuiltinSpawn.ts';
import { shakeHands } from './shakeHands.ts';
import { attachStderrInterceptor } from './stderrLines.ts';
import { buildStdioEnv } from './stdioEnv.ts';

/** Reaches a connection's server the way its configuration says. */
export async function openClient(
  state: BridgeState,
  connectionId: string,
  config: ConnectionConfig,
  options: RemoteOptions,
  signal: AbortSignal,
): Promise<Client> {
  switch (config.transport) {
    case 'stdio': {
      const { command, args, env } = config;
      assertNotShellInterpreter(command);
      await assertCommandExists(command);
      const request = { connectionId, connectionName: connectionName(connectionId), command, args, env };
      await orAborted(ensureStdioSpawnApproved(request), signal);
      return openLocal(state, connectionId, { command, args, env: buildStdioEnv(env) }, signal);
    }
    case 'http': {
      const options = { requestInit: { headers: config.headers }, fetch: remoteFetch };
      return shakeHands(new StreamableHTTPClientTransport(parseRemoteUrl(config.url), options), signal);
    }
    case 'remote':
      return openRemoteClient(connectionId, config, options, signal);
    case 'builtin':
      return openBuiltin(state, connectionId, config.integrationId, options, signal);
  }
}

async function openBuiltin(
  state: BridgeState,
  connectionId: string,
  integrationId: string,
  options: RemoteOptions,
  signal: AbortSignal,
): Promise<Client> {
  if (integrationId === BROWSER_INTEGRATION_ID) {
    return shakeHands(await orAborted(createBrowserHostTransport(connectionId), signal), signal);
  }
  const template = findTemplate(integrationId);
  if (!template) throw new Error(`Unknown integration: ${integrationId}`);
  if (isRemoteIntegration(template)) {
    const { remoteUrl: url = '', oauthClientId } = template;
    const config = { transport: 'remote' as const, url, oauthClientId, integrationId };
    return openRemoteClient(connectionId, config, options, signal);
  }
  const { env, extraArgs } = await readBuiltinInputs(connectionId, template);
  let plan = resolveBuiltinSpawn(template, extraArgs, env);
  // Before anything is looked up, or asked, for a program that could not be started.
  if (!plan.bundled) await assertCommandExists(plan.command);
  const version = await orAborted(checkedVersion(connectionId, template, options.interactive), signal);
  if (version) {
    plan = resolveBuiltinSpawn(template, extraArgs, env, version);
    await assertCommandExists(plan.command);
  }
  return openLocal(state, connectionId, plan, signal);
}

async function openLocal(
  state: BridgeState,
  connectionId: string,
  server: LocalServer,
  signal: AbortSignal,
): Promise<Client> {
  const transport = new LocalServerTransport(server);
  attachStderrInterceptor(state, transport.stderr, connectionId);
  try {
    return await shakeHands(transport, signal);
  } catch (error) {
    const lastWords = state.stderrTail.get(connectionId)?.at(-1);
    if (signal.aborted || !lastWords || !/connection closed/i.test(String(error))) throw error;
    throw new Error(`The server stopped before it was ready: ${lastWords}`, { cause: error });
  }
}

const connectionName = (connectionId: string): string | undefined =>
  getDb().select({ name: connections.name }).from(connections).where(eq(connections.id, connectionId)).get()
    ?.name;
