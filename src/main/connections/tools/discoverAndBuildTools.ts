import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { BROWSER_HAND_OFF_TOOL, browserToolSideEffect, isOfferedBrowserTool } from '#shared/browser/tools.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { ToolContract } from '#shared/schemas/toolContract.ts';
import type { DiscoveredTools } from '../bridge/bridgeState.ts';
import type { CachedTool, ToolAnnotations } from '../bridge/cachedTool.ts';
import { ServerWordsError } from '../bridge/errors/errorFacts.ts';
import { LIST_TOOLS_TIMEOUT_MS, MAX_LIST_PAGES } from '../bridge/limits.ts';
import { loadProtocol } from '../bridge/loadProtocol.ts';
import { findTemplate, getIntegrationId } from '../catalog/integrationCatalog.ts';
import { BROWSER_INTEGRATION_ID } from '#shared/integrationTemplate.ts';
import { catalogTemplateOf } from '../setup/connectionRow.ts';
import { FINANCIAL_TOOLS, inferToolContract } from './contracts/inferToolContract.ts';
import { inferReadOnlyHint, namesAct, serviceNameIn, withoutService } from './names/inferReadOnlyHint.ts';
import { qualifiedToolName } from './names/toolNames.ts';
import type { InferredSchema } from './shapes/extractInferredSchema.ts';
import { loadInferredSchemasForConnection } from './shapes/inferredSchemas.ts';

const log = createLogger('tool-discovery');

/** Asks a server for its tools and brings them into the form that the rest of the application uses. */
export async function discoverAndBuildTools(
  connectionId: string,
  client: Client,
  config?: ConnectionConfig | null,
): Promise<DiscoveredTools> {
  const tools = await listTools(client);
  const integrationId = getIntegrationId(config);
  const isBrowser = integrationId === BROWSER_INTEGRATION_ID;
  const filteredTools = withoutExcluded(connectionId, tools, integrationId);
  const inferredSchemas = loadInferredSchemasForConnection(connectionId);
  const isInCatalog = Boolean(config && catalogTemplateOf(config));
  const service = serviceNameIn(tools.map(({ name }) => name));
  const cached = filteredTools.map((tool) =>
    buildTool(connectionId, tool, { integrationId, isInCatalog, service }, inferredSchemas.get(tool.name)),
  );
  if (isBrowser) cached.push(buildHandOffTool(connectionId));
  return { filteredTools, cached };
}

const PageSchema = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() });

/**
 * One tool that can't be read costs no more than itself, and each name stands once, also where a server repeats a page:
 * the vendors of models refuse every question that offers two tools of one name.
 */
async function listTools(client: Client): Promise<Tool[]> {
  const { ToolSchema } = await loadProtocol();
  const found = new Map<string, Tool>();
  let unreadable = 0;
  let cursor: string | undefined;
  for (let page = 0; page < MAX_LIST_PAGES; page++) {
    // Not client.listTools(): it compiles a validator for every output schema, which blocks the process.
    const { tools, nextCursor } = await client.request(
      { method: 'tools/list', ...(cursor && { params: { cursor } }) },
      PageSchema,
      { timeout: LIST_TOOLS_TIMEOUT_MS },
    );
    for (const listed of tools) {
      const { data: tool } = ToolSchema.safeParse(listed);
      if (!tool) unreadable++;
      else if (!found.has(tool.name)) found.set(tool.name, tool);
    }
    if (!nextCursor || nextCursor === cursor) break;
    cursor = nextCursor;
  }
  if (unreadable > 0) {
    if (found.size === 0)
      throw new ServerWordsError('The server describes its tools in a form that Tavrin does not understand.');
    log.warn({ unreadable }, 'Tools that a server describes in another form are left out');
  }
  return [...found.values()];
}

function withoutExcluded(connectionId: string, tools: Tool[], integrationId: string | null): Tool[] {
  const excluded = (integrationId && findTemplate(integrationId)?.excludeTools) || [];
  const isBrowser = integrationId === BROWSER_INTEGRATION_ID;
  const left = tools.filter(
    ({ name }) => !excluded.includes(name) && (!isBrowser || isOfferedBrowserTool(name)),
  );
  if (excluded.length > 0 && left.length < tools.length) {
    log.info({ connectionId, excluded }, 'Suppressed catalog-excluded MCP tools');
  }
  return left;
}

interface Origin {
  integrationId: string | null;
  isInCatalog: boolean;
  service: string;
}

function buildTool(
  connectionId: string,
  tool: Tool,
  { integrationId, isInCatalog, service }: Origin,
  inferredOutputSchema: InferredSchema | undefined,
): CachedTool {
  const spokenName = withoutService(tool.name, service);
  const annotations = annotationsOf({ ...tool, name: spokenName }, isInCatalog);
  // Says which standard the schema follows, which each question to a model would pay for.
  const { $schema: _, ...inputSchema } = tool.inputSchema;
  return {
    name: qualifiedToolName(connectionId, tool.name),
    description: tool.description ?? '',
    inputSchema,
    ...(tool.outputSchema && { outputSchema: tool.outputSchema }),
    ...(!tool.outputSchema && inferredOutputSchema && { inferredOutputSchema }),
    ...(annotations && { annotations }),
    contract: { ...contractOf(tool.name, spokenName, annotations, integrationId), toolName: tool.name },
  };
}

/** The catalog knows some tools better than their names and annotations tell. */
function contractOf(
  name: string,
  spokenName: string,
  annotations: ToolAnnotations | undefined,
  integrationId: string | null,
): ToolContract {
  const contract = inferToolContract(spokenName, annotations);
  if (integrationId && FINANCIAL_TOOLS[integrationId]?.has(name)) {
    return { ...contract, sideEffects: 'financial', isIdempotent: false };
  }
  const sideEffects = integrationId === BROWSER_INTEGRATION_ID ? browserToolSideEffect(name) : null;
  return sideEffects ? { ...contract, sideEffects, riskLevel: 'medium', isIdempotent: false } : contract;
}

/**
 * What the server says of the tool; only when it says nothing at all, what the tool's name says. Every check reads
 * the hints from here, so a claim to read only that can't be believed goes no further.
 */
function annotationsOf({ name, annotations }: Tool, isInCatalog: boolean): ToolAnnotations | undefined {
  if (!annotations) return inferReadOnlyHint(name) && { readOnlyHint: true };
  const { destructiveHint } = annotations;
  const acts = destructiveHint === true || (!isInCatalog && namesAct(name));
  const readOnlyHint = annotations.readOnlyHint && !acts;
  return {
    ...(readOnlyHint !== undefined && { readOnlyHint }),
    ...(destructiveHint !== undefined && { destructiveHint }),
  };
}

/** With it an agent hands the page to the owner. The application answers it, not the browser's server. */
function buildHandOffTool(connectionId: string): CachedTool {
  const { name, description, inputSchema } = BROWSER_HAND_OFF_TOOL;
  const annotations = { readOnlyHint: false };
  return {
    name: qualifiedToolName(connectionId, name),
    description,
    inputSchema,
    annotations,
    contract: {
      ...inferToolContract(name, annotations),
      sideEffects: 'internal_write',
      riskLevel: 'low',
      isIdempotent: true,
    },
  };
}
