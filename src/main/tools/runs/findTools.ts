import {
  BROWSER_INTEGRATION_ID,
  getIntegrationId,
  INTEGRATION_CATALOG,
  mcpBridge,
} from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { keywordScorer } from '#main/lib/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';

/** Of each kind, best first. */
const MOST_FOUND = 8;

export interface FoundTools {
  /** Built-in tools that the work may take up. */
  builtIn: { name: string; description: string }[];
  ofConnections: { name: string; description: string; connection: string }[];
  /** Services that would help and that the owner has not connected. */
  couldBeConnected: { service: string; does: string }[];
}

/** Finds by their purpose the tools that are not at hand, and what the owner could connect for it. */
export function findTools(purpose: string, { workspaceId, task, onCall }: ToolExecutionContext): FoundTools {
  const scoreOf = keywordScorer(purpose);
  const fitting = <Item>(items: readonly Item[], textsOf: (item: Item) => string[]): Item[] => {
    const scored = items
      .map((item) => ({ item, score: scoreOf(textsOf(item)) }))
      .toSorted((one, other) => other.score - one.score);
    // What has half as many words in common as the best one has them by chance: "post" stands in "PostgreSQL".
    const least = (scored[0]?.score ?? 0) / 2;
    return scored.filter(({ score }) => score > least).map(({ item }) => item);
  };

  const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
  const ofConnections = mcpBridge
    .searchToolsCatalog(purpose, access && [...access.connectionIds], MOST_FOUND)
    .map(({ name, description, connectionId }) => ({
      name,
      description,
      connection: mcpBridge.connectionDisplayName(connectionId) ?? connectionId,
    }));
  const known = knownIntegrations();
  const services = INTEGRATION_CATALOG.filter(({ id, deprecated }) => !deprecated && !known.has(id));
  const named = fitting(services, ({ name, description, categories = [] }) => [
    name,
    description,
    ...categories,
  ]).slice(0, 3);
  // Any website can be worked on in it, whatever words the purpose has.
  const browser = services.filter((one) => one.id === BROWSER_INTEGRATION_ID && !named.includes(one));
  return {
    builtIn: fitting(onCall, ({ name, description }) => [name, description])
      .slice(0, MOST_FOUND)
      .map(({ name, description }) => ({ name, description })),
    ofConnections,
    couldBeConnected: [...named, ...(ofConnections.length === 0 ? browser : [])].map(
      ({ name, description }) => ({ service: name, does: description }),
    ),
  };
}

const knownIntegrations = (): ReadonlySet<string | null | undefined> =>
  new Set(
    getDb()
      .select({ config: connections.config })
      .from(connections)
      .all()
      .map(({ config }) => getIntegrationId(config)),
  );
