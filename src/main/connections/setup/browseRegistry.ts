/*
 * Searches a registry of servers over HTTP and reshapes its answer. browseRegistry looks at the
 * one cached answer first, then has fetchServers ask the registry, check the JSON against the
 * schemas and map it. Whatever is thrown on the way, be it a timeout, a bad status or an answer of
 * another shape, is logged and becomes an empty list with an error text, so callers have nothing
 * to catch.
 */
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { setting } from '../packages/packageRegistries.ts';

const log = createLogger('server-registry');

const REGISTRY_CACHE_TTL_MS = 5 * 60_000;
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_SERVERS = '100';

/** The name goes into a command line, where anything else would be an option, a file or an address. */
const NPM_NAME = /^(?!.*\.(?:tgz|tar|tar\.gz)$)(?:@[a-z\d][\w.-]*\/)?[a-z\d][\w.-]*$/i;

const registryUrl = setting('TAVRIN_MCP_REGISTRY_URL', 'https://registry.modelcontextprotocol.io');

const ServerSchema = z.object({
  name: z.string(),
  title: z.string().optional(),
  description: z.string().default(''),
  packages: z.array(z.object({ registryType: z.string(), identifier: z.string() })).default([]),
});
const AnswerSchema = z.object({ servers: z.array(z.object({ server: ServerSchema })) });

export interface RegistryServer {
  id: string;
  name: string;
  description: string;
  packages: { registry: string; name: string }[];
  publisher: { name: string };
}

export interface RegistryAnswer {
  servers: RegistryServer[];
  /** Why there are none, for the owner. */
  error?: string;
}

/**
 * Holds one query at a time: another search replaces it, and going back to the first asks the
 * registry again. Failures are not stored, so the next call tries anew.
 */
let cached: { query: string; until: number; answer: RegistryAnswer } | undefined;

/** Servers of the public registry whose name holds the query. */
export async function browseRegistry(query: string): Promise<RegistryAnswer> {
  if (cached?.query === query && Date.now() < cached.until) return cached.answer;
  try {
    const answer = { servers: await fetchServers(query) };
    cached = { query, until: Date.now() + REGISTRY_CACHE_TTL_MS, answer };
    return answer;
  } catch (err) {
    log.warn({ err }, 'The server registry could not be read');
    return {
      servers: [],
      error: 'The registry of servers could not be reached. Check your internet connection, then try again.',
    };
  }
}

async function fetchServers(query: string): Promise<RegistryServer[]> {
  // An empty query spreads to nothing, so the search parameter is left out instead of being sent
  // empty.
  const search = new URLSearchParams({
    limit: MAX_SERVERS,
    version: 'latest',
    ...(query && { search: query }),
  });
  const response = await fetch(`${registryUrl()}/v0/servers?${search}`, {
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  // fetch also resolves for a 404 or a 500, so the status has to be checked by hand.
  if (!response.ok) throw new Error(`The registry answered ${response.status}`);
  // One server that does not fit the schema fails the whole answer.
  const { servers } = AnswerSchema.parse(await response.json());
  // An npm package with an unfit name is dropped, but its server stays, perhaps with no packages
  // left. A name like `acme/files` gives the publisher `acme`; a name without a slash is its own
  // publisher.
  return servers.map(({ server: { name, title, description, packages } }) => ({
    id: name,
    name: title ?? name,
    description,
    packages: packages
      .filter(({ registryType, identifier }) => registryType !== 'npm' || NPM_NAME.test(identifier))
      .map(({ registryType, identifier }) => ({ registry: registryType, name: identifier })),
    // Names are made of who published the server, a slash and what it is called.
    publisher: { name: name.split('/')[0] ?? name },
  }));
}
