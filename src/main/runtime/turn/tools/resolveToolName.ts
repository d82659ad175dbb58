import { mcpBridge, requestedSourceIds, sourceTypeIdsForConnection } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toolRegistry, type ToolDefinition } from '#main/tools/index.ts';

const log = createLogger('agent-runtime');

export interface ResolvedTool {
  name: string;
  definition: ToolDefinition;
  /** Why the name that was asked for stands for this tool; undefined when it is the tool's own name. */
  reason?: string;
}

interface Owner {
  connectionId: string;
  qualifiedName: string;
}

/** Finds the tool that a model means, or says why it must not be guessed. */
export function resolveToolName(
  name: string,
  input: Record<string, unknown>,
): ResolvedTool | { refusal: string } {
  const definition = name.startsWith('__') ? undefined : toolRegistry.get(name);
  if (definition) return { name, definition };

  const owners = mcpBridge.findToolOwners(name);
  const isAmbiguous = owners.length > 1;
  if (isAmbiguous && owners.some(({ qualifiedName }) => isConsequential(qualifiedName))) {
    log.warn(
      { tool: name, connectionIds: owners.map(({ connectionId }) => connectionId) },
      'Ambiguous tool with external consequences refused',
    );
    return {
      refusal:
        `"${name}" is available on ${owners.length} connections. This action has external consequences, so it needs ` +
        'an explicit account — ask the user which connection to use, then call the fully-qualified tool name.',
    };
  }
  return byOwner(name, owners, input) ?? bySynonym(name) ?? unknownTool(name);
}

const isConsequential = (qualifiedName: string): boolean =>
  toolRegistry.getSideEffectClass(qualifiedName) === 'write';

function byOwner(name: string, owners: Owner[], input: Record<string, unknown>): ResolvedTool | undefined {
  const [first] = owners;
  if (!first) return undefined;
  if (owners.length === 1) return registered(first.qualifiedName, 'bare-name MCP fallback');
  const sourceIds = requestedSourceIds(input);
  const serves = ({ connectionId }: Owner) => {
    const served = sourceTypeIdsForConnection(connectionId);
    return sourceIds.every((id) => served.includes(id));
  };
  const matched = sourceIds.length > 0 ? owners.find(serves) : undefined;
  if (matched) {
    log.info({ tool: name, connectionId: matched.connectionId }, 'Connection chosen by its sources');
    return registered(matched.qualifiedName, 'bare-name MCP fallback (source-matched)');
  }
  log.warn({ tool: name }, 'Several connections offer this tool — using the first for a harmless call');
  return registered(first.qualifiedName, 'bare-name MCP fallback (ambiguous)');
}

function bySynonym(name: string): ResolvedTool | undefined {
  const synonym = toolRegistry.resolveSynonym(name);
  if (synonym === null) return undefined;
  const direct = registered(synonym, 'synonym map');
  if (direct) return direct;
  const owners = mcpBridge.findToolOwners(synonym);
  const [owner] = owners;
  // Which account a consequential call goes to is never guessed, by whatever name it was asked for.
  const isAmbiguous = owners.length > 1;
  if (!owner || (isAmbiguous && owners.some(({ qualifiedName }) => isConsequential(qualifiedName)))) {
    return undefined;
  }
  return registered(owner.qualifiedName, 'synonym → MCP fallback');
}

function registered(name: string, reason: string): ResolvedTool | undefined {
  const definition = toolRegistry.get(name);
  return definition && { name, definition, reason };
}

function unknownTool(name: string): never {
  const similar = toolRegistry.suggestSimilar(name);
  const hint = similar.length > 0 ? ` Did you mean: ${similar.join(', ')}?` : '';
  throw new Error(`Unknown tool: ${name}.${hint}`);
}
