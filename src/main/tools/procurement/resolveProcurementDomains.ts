import { z } from 'zod';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';
import { SLED_AGGREGATOR_PORTALS, US_STATE_PROCUREMENT_DOMAINS } from './stateDomains.ts';

const MATCHED_NOTE =
  'Use includeDomains (state DOT/procurement) AND aggregatorPortals as web_search include_domains (search_depth: advanced) for targeted, ADDITIVE rounds. Always also run a broad whole-web search. An empty targeted round is fine.';
const UNMATCHED_NOTE =
  'No state matched — target only the aggregatorPortals, and construct soft queries naming specific agencies/cities. Never guess a domain.';

/** Names count as whole words and are read from the left, so that West Virginia leaves no Virginia behind. */
function matchStates(location: string) {
  const anyName = US_STATE_PROCUREMENT_DOMAINS.map(({ state }) => state).join('|');
  const plain = location.replace(/\s+/g, ' ').replace(/\bwashington,? d\.?c\b\.?/gi, 'DC');
  const names = new Set(plain.toLowerCase().match(new RegExp(`\\b(?:${anyName})\\b`, 'gi')));
  const tokens = new Set(plain.split(/[ ,;/]+/));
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

export const resolveProcurementDomains: ToolDefinition = {
  name: 'resolve_procurement_domains',
  description:
    'Turn US states, by name or code, into the government domains to pass as include_domains of web_search: the transport department (DOT) and central e-procurement sites of each state, and the portals that gather state, local and education (SLED) bids. For the targeted pass of a SLED scout over the open web. It does not know cities and counties: for those, write a soft query that names the agency.',
  inputSchema: {
    type: 'object',
    properties: {
      location: {
        type: 'string',
        description:
          'State names or two-letter codes, such as "Texas, California", "TX/CA" or "nationwide". Regions such as "Southeast" do not resolve: name the states.',
      },
    },
  },
  sideEffects: 'none',
  sideEffectClass: 'read',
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
  execute: async ({ location }) => domainsOf(trimmedText(location)),
};
