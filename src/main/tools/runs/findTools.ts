import {
  BROWSER_INTEGRATION_ID,
  getIntegrationId,
  INTEGRATION_CATALOG,
  mcpBridge,
} from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { rareWordScores } from '#main/lib/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';

/** Of each kind, best first. */
const MOST_FOUND = 8;
const MOST_CONNECTION_TOOLS = 500;
/** Of what a purpose says. Below it, a tool does something else with a file, a text or a date. */
export const FITS = 0.5;
const MAY_HELP = 0.25;

interface FoundTool {
  name: string;
  description: string;
  /** It does what the purpose says; the others share a word with it, and may do it in their own words. */
  fits: boolean;
}

export interface FoundTools {
  /** Built-in tools that the work may take up. */
  builtIn: FoundTool[];
  ofConnections: (FoundTool & { connection: string })[];
  /** Services that would help and that the owner has not connected. */
  couldBeConnected: { service: string; does: string }[];
  /** The rest of those that can be connected, by name. */
  otherServices: string[];
}

/** Finds by their purpose the tools that are not at hand, and what the owner could connect for it. */
export function findTools(purpose: string, { workspaceId, task, onCall }: ToolExecutionContext): FoundTools {
  const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
  const catalog = mcpBridge.searchToolsCatalog(
    purpose,
    access && [...access.connectionIds],
    MOST_CONNECTION_TOOLS,
  );
  const ofConnections = ranked(purpose, catalog, ({ name, description }) => [name, description])
    .slice(0, MOST_FOUND)
    .map(({ item: { name, description, connectionId }, score }) => ({
      name,
      description,
      connection: mcpBridge.connectionDisplayName(connectionId) ?? connectionId,
      fits: score >= FITS,
    }));
  const known = knownIntegrations();
  const services = INTEGRATION_CATALOG.filter(({ id, deprecated }) => !deprecated && !known.has(id));
  const named = ranked(purpose, services, ({ name, description, categories = [] }) => [
    name,
    description,
    ...categories,
  ])
    .filter(({ score }) => score >= MAY_HELP)
    .map(({ item }) => item)
    .slice(0, 3);
  // Any website can be worked on in it, whatever words the purpose has.
  const browser = services.filter((one) => one.id === BROWSER_INTEGRATION_ID && !named.includes(one));
  const offered = [...named, ...(ofConnections.length === 0 ? browser : [])];
  return {
    builtIn: ranked(purpose, onCall, ({ name, description }) => [name, description])
      .slice(0, MOST_FOUND)
      .map(({ item: { name, description }, score }) => ({ name, description, fits: score >= FITS })),
    ofConnections,
    couldBeConnected: offered.map(({ name, description }) => ({ service: name, does: description })),
    otherServices: services.filter((one) => !offered.includes(one)).map(({ name }) => name),
  };
}

/** Best first. What has half as much in common as the best one has it by chance. */
export function ranked<Item>(
  purpose: string,
  items: readonly Item[],
  textsOf: (item: Item) => string[],
): { item: Item; score: number }[] {
  const scores = rareWordScores(
    purpose,
    items.map((item) => textsOf(item).join(' ')),
  );
  const least = Math.max(...scores, 0) / 2;
  return items
    .map((item, index) => ({ item, score: scores[index] ?? 0 }))
    .filter(({ score }) => score > least)
    .toSorted((one, other) => other.score - one.score);
}

const knownIntegrations = (): ReadonlySet<string | null | undefined> =>
  new Set(
    getDb()
      .select({ config: connections.config })
      .from(connections)
      .all()
      .map(({ config }) => getIntegrationId(config)),
  );
