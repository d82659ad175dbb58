/*
 * Covers the life of a connection: it is created or installed, signed in, tested, updated, watched
 * and removed, and its tools can be listed and called. Handlers check input and delegate to the
 * connections module, to `mcpBridge` for live tools, or to the runtime for browser sign-ins and
 * allowed messages. Calls that have to wait for a working connection pass their promise through
 * `connected`, which answers with the number of tools or lets the failure through. The catalog
 * check runs on import, so a bad catalog stops the module from loading at all.
 */
import { z } from 'zod';
import {
  assertIntegrationCatalogValid,
  browseRegistry,
  completeDeviceOAuth,
  configureConnection,
  connectionUpdateChecker,
  createConnection,
  exportConfig,
  getConnectionCallStats,
  getProcessRss,
  importConfig,
  importFromClaudeDesktop,
  installFromCatalog,
  listCatalogEntries,
  listConnectionCalls,
  listConnectionEvents,
  listConnections,
  mcpBridge,
  readStoredSetup,
  removeConnection,
  renameConnection,
  startDeviceOAuth,
  startEmbeddedOAuth,
  startOAuth,
  startRemoteOAuth,
  testConnection,
  updateToLatest,
  updateToolSettings,
} from '#main/connections/index.ts';
import { usesOfConnection } from '#main/rooms/definitions/index.ts';
import {
  listAllowedMessages,
  listBrowserSignIns,
  removeBrowserSignIn,
  saveBrowserSignIn,
  withdrawAllowedMessages,
} from '#main/runtime/index.ts';
import { ConnectionSchema } from '#shared/schemas/connection.ts';
import { ConnectionConfigSchema } from '#shared/schemas/connectionConfig.ts';
import { AllowedMessagesSchema } from '#shared/schemas/taskConfig.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import { procedure, router } from './procedure.ts';

// A template that contradicts itself is a fault of the build: no connection is made with it.
assertIntegrationCatalogValid();

/**
 * A finished procedure base, for calls that need nothing beyond the connection's or sign-in's id.
 * Calls with more fields declare their own input.
 */
const byId = procedure.input(z.object({ id: z.string() }));
/**
 * A bare schema rather than a procedure, so that `newest` can extend it and several procedures can
 * take it as their input.
 */
const byConnectionId = z.object({ connectionId: z.string() });
/**
 * Shared by the call log and the audit log. Without a limit the caller gets up to 50 entries; 1
 * and 500 are accepted, 0, 501 and 2.5 are refused, so a page can't ask for the entire log at
 * once.
 */
const newest = byConnectionId.extend({ limit: z.number().int().min(1).max(500).default(50) });
/**
 * Trimming comes before the length check, so a name of three spaces becomes empty and is refused
 * with this message, while ' Mail ' is stored as 'Mail'. Both `create` and `rename` use it, which
 * keeps the rule the same for new and changed names.
 */
const NameSchema = z.string().trim().min(1, 'Name is required');
/**
 * Field names and values are free text here, because which ones are needed depends on the
 * integration. Being optional, they can be left out: `configure` accepts a call with only
 * `config`, only `credentials`, or neither.
 */
const credentials = z.record(z.string(), z.string()).optional();

/** For the procedures that end with a connection that is up. */
const connected = async (toolCount: Promise<number>) => ({ success: true, toolCount: await toolCount });

/** How the owner adds connections to tools and services and looks after them. */
export const connectionsRouter = router({
  /** Connections belong to the account: every workspace sees them all. */
  list: procedure.input(z.object({ workspaceId: z.string().optional() }).optional()).query(listConnections),
  catalog: procedure.query(listCatalogEntries),
  getSetup: byId.query(({ input }) => readStoredSetup(input.id)),
  create: procedure
    .input(
      z.object({
        name: NameSchema,
        type: z.string(),
        description: z.string().default(''),
        status: ConnectionSchema.shape.status,
        config: ConnectionConfigSchema,
      }),
    )
    .mutation(({ input }) => createConnection(input)),
  configure: procedure
    .input(z.object({ id: z.string(), config: ConnectionConfigSchema.optional(), credentials }))
    .mutation(({ input }) => connected(configureConnection(input))),
  rename: procedure
    .input(z.object({ id: z.string(), name: NameSchema }))
    .mutation(({ input }) => renameConnection(input.id, input.name)),
  installFromCatalog: procedure
    .input(z.object({ integrationId: z.string(), credentials }))
    .mutation(({ input }) => installFromCatalog(input.integrationId, input.credentials)),
  test: byId.mutation(({ input }) => connected(testConnection(input.id))),
  /** For the question whether to remove it. */
  usesOf: byId.query(({ input }) => usesOfConnection(input.id)),
  delete: byId.mutation(async ({ input }) => {
    // Waits for the removal, so a failure reaches the caller as an error and success is never
    // reported too early.
    await removeConnection(input.id);
    return { success: true };
  }),

  startOAuth: procedure
    .input(z.object({ id: z.string(), clientId: z.string().min(1), clientSecret: z.string() }))
    .mutation(({ input }) => connected(startOAuth(input.id, input.clientId, input.clientSecret))),
  startRemoteOAuth: byId.mutation(({ input }) => connected(startRemoteOAuth(input.id))),
  startEmbeddedOAuth: byId.mutation(({ input }) => connected(startEmbeddedOAuth(input.id))),
  startDeviceOAuth: byId.mutation(({ input }) => startDeviceOAuth(input.id)),
  completeDeviceOAuth: byId.mutation(({ input }) => connected(completeDeviceOAuth(input.id))),

  updateToLatest: byId.mutation(({ input }) => connected(updateToLatest(input.id))),
  checkForUpdate: byId.mutation(({ input }) => connectionUpdateChecker.checkOne(input.id)),
  updateToolSettings: procedure
    .input(
      z.object({
        id: z.string(),
        disabledTools: z.array(z.string()),
        autoApprovalTools: z.array(z.string()).nullable().default(null),
      }),
    )
    .mutation(({ input: { id, ...settings } }) => {
      // `settings` is everything but the id. `disabledTools` must be sent each time, even when
      // empty. `autoApprovalTools` may be missing and then arrives as null, which is not the same
      // value as an empty list, so the two mustn't be merged on the way.
      updateToolSettings(id, settings);
      return { success: true };
    }),
  listAllowedMessages: procedure
    .input(byConnectionId)
    .query(({ input }) => listAllowedMessages(input.connectionId)),
  withdrawAllowedMessages: procedure
    .input(AllowedMessagesSchema.extend({ playbookId: z.string() }))
    .mutation(({ input }) => withdrawAllowedMessages(input)),
  callTool: procedure
    .input(
      z.object({
        id: z.string(),
        toolName: z.string(),
        input: z.record(z.string(), z.unknown()).default({}),
      }),
    )
    .mutation(async ({ input }) => ({
      result: await mcpBridge.callTool(input.id, input.toolName, input.input),
    })),
  listTools: byId.query(({ input }) =>
    mcpBridge.getToolsForConnection(input.id).map(({ name, description }) => ({ name, description })),
  ),
  /** What an agent can be given of the services that are connected now. */
  listAgentTools: procedure.query(() =>
    Object.entries(
      Object.groupBy(mcpBridge.getCachedTools(), ({ name }) => connectionIdOfTool(name) ?? ''),
    ).map(([id, tools = []]) => ({
      id,
      connection: mcpBridge.connectionDisplayName(id),
      tools: tools.map(({ name }) => bareToolName(name)),
    })),
  ),

  getStats: procedure.input(byConnectionId).query(({ input }) => getConnectionCallStats(input.connectionId)),
  getResourceUsage: byId.query(async ({ input }) => {
    // A connection may have no server process to report on. The fallback then stands in for it,
    // and the answer is just { uptimeMs: 0 }.
    const { pid, uptimeMs } = mcpBridge.getServerProcess(input.id) ?? { pid: null, uptimeMs: 0 };
    // Memory can only be measured for a known process, so `pid` and `memoryBytes` are either both
    // present or both left out. For pid 4321 after a minute the answer is { pid: 4321, uptimeMs:
    // 60000, memoryBytes: … }; a page has to cope with the shorter form as well.
    return pid === null ? { uptimeMs } : { pid, uptimeMs, memoryBytes: await getProcessRss(pid) };
  }),
  getCallLog: procedure
    .input(newest)
    .query(({ input }) => listConnectionCalls(input.connectionId, input.limit)),
  getAuditLog: procedure
    .input(newest)
    .query(({ input }) => listConnectionEvents(input.connectionId, input.limit)),
  browseRegistry: procedure
    .input(z.object({ query: z.string().trim() }))
    .query(({ input }) => browseRegistry(input.query)),

  listBrowserSignIns: procedure.query(() => listBrowserSignIns()),
  saveBrowserSignIn: procedure
    .input(
      z.object({
        site: z.string(),
        username: z.string(),
        password: z.string().min(1, 'Password is required'),
      }),
    )
    .mutation(({ input }) => saveBrowserSignIn(input)),
  removeBrowserSignIn: byId.mutation(({ input }) => removeBrowserSignIn(input.id)),

  exportConfig: procedure
    .input(z.object({ format: z.string().optional(), withSecrets: z.boolean().optional() }).optional())
    .query(({ input }) => exportConfig(input)),
  importConfig: procedure
    .input(z.object({ json: z.string() }))
    .mutation(({ input }) => importConfig(input.json)),
  importFromClaudeDesktop: procedure.mutation(importFromClaudeDesktop),
});
