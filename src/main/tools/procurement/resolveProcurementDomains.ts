/*
 * Turns a free text of US states into the domains to search for tenders. matchStates finds the
 * states by name or code, and domainsOf gathers their domains, adds the aggregator portals and
 * picks the note that tells the model how to go on.
 */
import { z } from 'zod';
import { defineTool } from '../registry/defineTool.ts';
import { textOrEmpty } from '../support/parseInput.ts';
import { SLED_AGGREGATOR_PORTALS, US_STATE_PROCUREMENT_DOMAINS } from './stateDomains.ts';

const MATCHED_NOTE =
  'Use includeDomains (state DOT/procurement) AND aggregatorPortals as web_search include_domains (search_depth: advanced) for targeted, ADDITIVE rounds. Always also run a broad whole-web search. An empty targeted round is fine.';
const UNMATCHED_NOTE =
  'No state matched — target only the aggregatorPortals, and construct soft queries naming specific agencies/cities. Never guess a domain.';

/** Names count as whole words and are read from the left, so that West Virginia leaves no Virginia behind. */
function matchStates(location: string) {
  const anyName = US_STATE_PROCUREMENT_DOMAINS.map(({ state }) => state).join('|');
  // "Washington, D.C." becomes "DC", which the code lookup finds; otherwise the name lookup would
  // see the state of Washington.
  const plain = location.replace(/\s+/g, ' ').replace(/\bwashington,? d\.?c\b\.?/gi, 'DC');
  // Without a hit, match gives null, from which Set makes an empty set.
  const names = new Set(plain.toLowerCase().match(new RegExp(`\\b(?:${anyName})\\b`, 'gi')));
  // Case is kept, so that the words "in", "or" and "me" are not taken for codes.
  const tokens = new Set(plain.split(/[ ,;/]+/));
  // Filtering the table lists a state once, even when both its name and its code are given.
  return US_STATE_PROCUREMENT_DOMAINS.filter(
    ({ state, code }) => names.has(state.toLowerCase()) || tokens.has(code),
  );
}

function domainsOf(location: string) {
  const states = matchStates(location);
  return {
    matchedStates: states.map(({ state }) => state),
    includeDomains: [...new Set(states.flatMap(({ dot, procurement }) => [...dot, ...procurement]))],
    aggregatorPortals: SLED_AGGREGATOR_PORTALS,
    note: states.length > 0 ? MATCHED_NOTE : UNMATCHED_NOTE,
  };
}

const texts = z.array(z.string());

/**
 * The sample answer is computed while the module loads, so the constants that domainsOf reads must
 * be defined above.
 */
export const resolveProcurementDomains = defineTool({
  name: 'resolve_procurement_domains',
  description:
    'Get the sites on which US states publish their tenders, to pass as include_domains of web_search. For a city or a county search the web for its agency instead.',
  input: z.object({
    location: textOrEmpty.describe(
      'States by name or code, such as "Texas, CA", or "nationwide"; no regions',
    ),
  }),
  sideEffects: 'none',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  parallelSafe: true,
  riskLevel: 'low',
  complianceLevel: 'complete',
  userOnlyInputs: [],
  outputSchema: z.object({
    matchedStates: texts,
    includeDomains: texts,
    aggregatorPortals: texts,
    note: z.string(),
  }),
  mockResponse: domainsOf('Texas'),
  run: ({ location }) => domainsOf(location),
});
