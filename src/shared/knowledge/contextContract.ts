import type { ContextAuthority, SignalTier } from './authority.ts';

/** For each kind of company fact, the types of the graph's entities that hold it. */
export const SUBSTRATE_TYPE_MAP = {
  product: ['product'],
  capability: ['capability'],
  certification: ['certification'],
  bid_policy: ['bid_policy'],
  past_project: ['project'],
  customer: ['organization'],
  person: ['person'],
} as const;

export type ContextEntityType = keyof typeof SUBSTRATE_TYPE_MAP;
export type StateEntityType = (typeof SUBSTRATE_TYPE_MAP)[ContextEntityType][number];

export const STATE_ENTITY_TYPES: readonly StateEntityType[] = Object.values(SUBSTRATE_TYPE_MAP).flat();

export type ContextImportance = 'critical' | 'high' | 'medium';
export type ContextStage = 'discovery' | 'qualification' | 'proposal';

/** A category of company facts. */
export interface ContextRequirement {
  key: string;
  label: string;
  /** What belongs in it. The extraction model reads this too. */
  description: string;
  entityTypes: readonly ContextEntityType[];
  requiredFor: readonly ContextStage[];
  importance: ContextImportance;
  /** Only declared: coverage goes by the bar of the importance. */
  acceptedAuthorities?: readonly ContextAuthority[];
  /** After so long a fact must be verified again. */
  maxStalenessDays?: number;
}

/** What a program must know of the company before its agents can do good work. */
export interface ContextContract {
  programId: string;
  requirements: readonly ContextRequirement[];
}

const VOUCHED_FOR = ['user_confirmed', 'official_document', 'system_of_record'] as const;

export const RFP_CONTEXT_CONTRACT: ContextContract = {
  programId: 'rfp',
  requirements: [
    {
      key: 'products_services',
      label: 'Products & Services',
      description:
        'A product or service THIS company sells to customers — its actual offerings, not tools it uses or projects it runs internally.',
      entityTypes: ['product'],
      requiredFor: ['discovery', 'qualification'],
      importance: 'critical',
      acceptedAuthorities: VOUCHED_FOR,
    },
    {
      key: 'capabilities',
      label: 'Capabilities',
      description:
        'A skill, method, or capacity the company can perform for customers (e.g. installation, 24/7 support, systems integration, data analysis).',
      entityTypes: ['capability'],
      requiredFor: ['qualification', 'proposal'],
      importance: 'critical',
      acceptedAuthorities: VOUCHED_FOR,
    },
    {
      key: 'certifications',
      label: 'Certifications',
      description:
        'A formal certification, license, registration, or accreditation the company itself holds — issued by a government body, standards org, or certifying authority.',
      entityTypes: ['certification'],
      requiredFor: ['qualification'],
      importance: 'critical',
      acceptedAuthorities: VOUCHED_FOR,
      maxStalenessDays: 365,
    },
    {
      key: 'past_performance',
      label: 'Past Performance',
      description:
        'A completed or ongoing engagement delivered FOR a customer — a named contract, project, or deployment with an external client.',
      entityTypes: ['past_project'],
      requiredFor: ['qualification', 'proposal'],
      importance: 'high',
    },
    {
      key: 'bid_preferences',
      label: 'Bid Preferences',
      description:
        'A stated rule or preference about which opportunities to pursue or avoid (deal size, geography, agency types, set-asides, no-go conditions).',
      entityTypes: ['bid_policy'],
      requiredFor: ['discovery', 'qualification'],
      importance: 'high',
    },
    {
      key: 'customers',
      label: 'Customers & Buyers',
      description:
        'An external organization the company sells to or has sold to — a buyer, not a partner, vendor, or the company itself.',
      entityTypes: ['customer'],
      requiredFor: ['discovery', 'proposal'],
      importance: 'medium',
    },
    {
      key: 'people_expertise',
      label: 'People & Expertise',
      description:
        'A named person at the company whose role or expertise matters for proposals (principals, key personnel, certified staff).',
      entityTypes: ['person'],
      requiredFor: ['proposal'],
      importance: 'medium',
    },
  ],
};

/** The first is the type that a new fact of the category gets. */
export const substrateTypesFor = ({
  entityTypes,
}: Pick<ContextRequirement, 'entityTypes'>): StateEntityType[] =>
  entityTypes.flatMap((type) => SUBSTRATE_TYPE_MAP[type] ?? []);

/** The lowest authority that satisfies a category. What was merely observed satisfies none. */
export const authorityBarFor = (importance: ContextImportance): ContextAuthority =>
  importance === 'critical' ? 'user_confirmed' : 'official_document';

const TIER_BARS = { critical: 'affirmed', high: 'reinforced', medium: 'draft' } as const;

/** The tier is only reported: the authority decides. */
export const tierBarFor = (importance: ContextImportance): SignalTier => TIER_BARS[importance];

export interface CoverageItem extends Pick<
  ContextRequirement,
  'key' | 'label' | 'importance' | 'requiredFor'
> {
  status: 'missing' | 'known' | 'weak';
  supported: true;
  entityCount: number;
  suggestedCount: number;
  bestTier: SignalTier | null;
  tierBar: SignalTier;
  bestAuthority: ContextAuthority | null;
  authorityBar: ContextAuthority;
  /** A sentence for the owner. */
  note: string;
}

export interface ContextCoverage {
  programId: string;
  knownCount: number;
  total: number;
  items: CoverageItem[];
  /** The labels of the critical categories that are not known. */
  criticalGaps: string[];
}
