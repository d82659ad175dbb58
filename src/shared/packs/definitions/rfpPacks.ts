/*
 * Defines two bid-search packs, one for federal and one for state, local and education bids, that
 * the owner sees as a single scout. They name each other in `bundleWith`, and the second is listed
 * under the card of the first. Tools, connection and agent come from the shared pieces at the top,
 * while plans, instructions, scoring rules and success criteria belong to each market. The federal
 * pack has a playbook to run by hand and a daily one; the other has a single playbook.
 */
import { RFP_APIS_MCP_ID } from '../../rfpSources.ts';
import {
  FEDERAL_RFP_AUTHORING_REQUIREMENTS,
  FEDERAL_RFP_DIGEST_AUTHORING_REQUIREMENTS,
  FEDERAL_RFP_DIGEST_SEMANTIC_PLAN,
  FEDERAL_RFP_SEMANTIC_PLAN,
  RFP_DISCOVERY_SUCCESS_CRITERIA,
  SLED_DISCOVERY_SUCCESS_CRITERIA,
  SLED_RFP_AUTHORING_REQUIREMENTS,
  SLED_RFP_SEMANTIC_PLAN,
} from '../seeds/rfpSeeds.ts';
import type { SolutionPack } from '../solutionPack.ts';
import {
  FEDERAL_RFP_INSTRUCTIONS,
  FEDERAL_RFP_SCORING_GUIDELINE,
  FEDERAL_SCORING_TITLE,
  SLED_RFP_INSTRUCTIONS,
  SLED_SCORING_GUIDELINE,
  SLED_SCORING_TITLE,
} from '../texts/rfpTexts.ts';
import { seeded } from './seeded.ts';

/** What the owner knows the two packs as. */
export const RFP_SCOUT_NAME = 'Government RFP Scout';

/**
 * Required by all three playbooks of the two packs, so a tool added here reaches each of them. The
 * state and local playbook adds its web search and checking tools to these.
 */
const SCOUT_TOOLS = [
  'search_rfps',
  'stage_opportunities',
  'stage_record',
  'filter_unseen',
  'finalize_records',
  'render_opportunities_digest',
  'output',
];

/**
 * Spread first into both packs, so a field that a pack sets itself would win. As both recommend
 * the same connection, a mission that matches the two asks for it once.
 */
const SCOUT_PACK = {
  icon: 'landmark',
  category: 'Sales',
  recommendedConnections: [RFP_APIS_MCP_ID],
  skills: [],
};

/**
 * `market` is set into the middle of a sentence: 'federal' gives "Finds open federal
 * solicitations". `name` has to differ between the packs, since agents are found by it in a
 * workspace. The one agent stands at index 0, where `seeded` points each playbook.
 */
const scout = (name: string, market: string): SolutionPack['agents'][number] => ({
  name,
  role: 'Bid researcher',
  description: `Finds open ${market} solicitations, scores them against what you sell and shows you only the ones worth a bid.`,
  tools: [RFP_APIS_MCP_ID],
  riskTolerance: 'low',
});

/**
 * `card` speaks for both packs, while `name` and `tagline` describe this one alone. The numbers in
 * `playbookIndices` are positions in `playbooks`, so adding or moving a playbook means going over
 * them again. The two playbooks share instructions and criteria; the daily one replaces its
 * description, which must differ from the first. The priority "Government contracts" leads here
 * through the keyword 'government contract', which the other pack does not have.
 */
export const FEDERAL_RFP_PACK: SolutionPack = {
  ...SCOUT_PACK,
  id: 'federal-rfp',
  name: 'Federal RFP Scout',
  tagline: 'Find the federal contracts that fit what you sell',
  description:
    'Searches open federal solicitations, scores each against your products and gives you the matches as cards and a digest, on demand or every day.',
  missionKeywords: [
    'rfp',
    'request for proposal',
    'solicitation',
    'government contract',
    'federal contract',
    'bids',
  ],
  prerequisites: ['A GovCon API key (govconapi.com), for more federal bids'],
  bundleWith: ['sled-rfp'],
  card: {
    name: RFP_SCOUT_NAME,
    tagline: 'Find the government contracts that fit what you sell',
    description:
      'Searches open federal, state, local and education solicitations, scores each against your products and gives you the matches as cards and a digest.',
  },
  agents: [scout('Federal RFP Scout', 'federal')],
  playbooks: [
    {
      ...seeded(FEDERAL_RFP_SEMANTIC_PLAN, FEDERAL_RFP_AUTHORING_REQUIREMENTS),
      category: 'sales',
      instructions: FEDERAL_RFP_INSTRUCTIONS,
      requiredTools: SCOUT_TOOLS,
      successCriteria: [...RFP_DISCOVERY_SUCCESS_CRITERIA],
      isLanding: true,
    },
    {
      ...seeded(FEDERAL_RFP_DIGEST_SEMANTIC_PLAN, FEDERAL_RFP_DIGEST_AUTHORING_REQUIREMENTS),
      description:
        'Look for new federal solicitations every day, and publish those that fit what the owner sells.',
      category: 'sales',
      instructions: FEDERAL_RFP_INSTRUCTIONS,
      requiredTools: SCOUT_TOOLS,
      successCriteria: [...RFP_DISCOVERY_SUCCESS_CRITERIA],
    },
  ],
  guidelines: [{ name: FEDERAL_SCORING_TITLE, rule: FEDERAL_RFP_SCORING_GUIDELINE }],
  playbookSources: [
    {
      mcpId: RFP_APIS_MCP_ID,
      sourceTypeId: 'govcon.api',
      label: 'GovCon',
      playbookIndices: [0, 1],
      missingCredentialField: 'apiKey',
      isOptional: true,
    },
  ],
};

/**
 * Has no `card` of its own: `listedWith` sends a picker to the federal pack's card. A mission with
 * "rfp" or "solicitation" finds both packs, one with "municipal bid" only this one. Its criteria
 * are stricter than a search of the connected source alone can meet: a trace without 'web_search'
 * fails them, so that tool must stay among the required ones.
 */
export const SLED_RFP_PACK: SolutionPack = {
  ...SCOUT_PACK,
  id: 'sled-rfp',
  name: 'State and Local RFP Scout',
  tagline: 'Find state, local and education bids that fit what you sell',
  description:
    'Searches HigherGov and public procurement sites, checks every link and deadline, and gives you the matches as cards and a digest.',
  missionKeywords: ['rfp', 'solicitation', 'state and local', 'municipal bid', 'public bid'],
  prerequisites: ['A HigherGov API key (highergov.com), for more state and local bids'],
  bundleWith: ['federal-rfp'],
  listedWith: 'federal-rfp',
  agents: [scout('State and Local RFP Scout', 'state, local and education')],
  playbooks: [
    {
      ...seeded(SLED_RFP_SEMANTIC_PLAN, SLED_RFP_AUTHORING_REQUIREMENTS),
      category: 'sales',
      instructions: SLED_RFP_INSTRUCTIONS,
      requiredTools: [
        ...SCOUT_TOOLS,
        'resolve_procurement_domains',
        'web_search',
        'fetch_web',
        'verify_records',
      ],
      successCriteria: [...SLED_DISCOVERY_SUCCESS_CRITERIA],
      isLanding: true,
    },
  ],
  guidelines: [{ name: SLED_SCORING_TITLE, rule: SLED_SCORING_GUIDELINE }],
  playbookSources: [
    {
      mcpId: RFP_APIS_MCP_ID,
      sourceTypeId: 'highergov.api',
      label: 'HigherGov',
      playbookIndices: [0],
      missingCredentialField: 'apiKey',
      isOptional: true,
    },
  ],
};
