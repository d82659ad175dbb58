/*
 * Gives small constructors for entity fields and plan operations, and turns a manual plan with its
 * requirements into a form that can run on a schedule. The conversion works on exact text: manual
 * goals are built from the phrases exported here, and the same constants are later searched for
 * and swapped. A goal that spells such a phrase slightly differently keeps its manual wording, and
 * no error is raised. Arguments are not mutated, but operations whose goal stays the same are
 * shared with the result.
 */
import type { AuthoringRequirements } from '../../schemas/authoringRequirements.ts';
import type { SemanticOperation, SemanticPlan } from '../../schemas/semanticPlan.ts';

type EntityField = NonNullable<NonNullable<AuthoringRequirements['entity']>['fieldShape']>[number];
type FieldType = 'string' | 'date' | 'url' | 'number' | 'boolean';

export interface Schedule {
  cron: string;
  timezone: string;
  humanLabel: string;
}

export const HANDS_ON_RECORDS = { produces: 'records', recordShape: 'entity.fieldShape' } as const;

export const extracted = (name: string, type: FieldType, required = false): EntityField => ({
  name,
  type,
  source: 'extracted',
  required,
});

export const derived = (name: string, type: FieldType): EntityField => ({
  name,
  type,
  source: 'derived',
  required: false,
});

/**
 * The given fields are spread last, so they win over the defaults; a key passed explicitly as
 * undefined also wipes out its default.
 */
export const operation = (
  fields: Pick<SemanticOperation, 'id' | 'type' | 'title' | 'goal'> & Partial<SemanticOperation>,
): SemanticOperation => ({
  inferredTools: [],
  sourceRefs: [],
  dependsOn: [],
  constraints: [],
  unresolvedSlots: [],
  onEmpty: 'continue',
  ...fields,
});

/** Each operation waits on the one before it. */
export const inSequence = (operations: readonly SemanticOperation[], after?: string): SemanticOperation[] =>
  operations.map((current, index) => {
    // At index 0 there is no earlier element, so `after` decides: ids a, b, c with after "x" get
    // ["x"], ["a"], ["b"], and without it the first list is empty. A `dependsOn` set beforehand is
    // overwritten.
    const previous = operations[index - 1]?.id ?? after;
    return { ...current, dependsOn: previous === undefined ? [] : [previous] };
  });

// The manual plans put these phrases into their goals, and a scheduled plan gets them replaced.
const PROFILE_SECTION = 'the section "Your products / services" of the scoring guideline';
export const RUN_INPUT_ANCHOR = `Take what the owner sells from the run input "products", else from ${PROFILE_SECTION}`;
export const UNATTENDED_PROFILE_CLAUSE = `This run has no form: take what the owner sells from ${PROFILE_SECTION}`;
export const SCORE_INPUT_ANCHOR = `the product profile (the run input "products", else ${PROFILE_SECTION})`;
export const SCORE_PROFILE_REPLACEMENT = `the product profile (${PROFILE_SECTION})`;
export const ASK_FOR_PRODUCTS = 'ask the owner what they sell before you search';
export const ASK_FOR_TICKERS = 'ask the owner which tickers to track, and stop';
export const ASK_FALLBACK_REWRITES: readonly (readonly [from: string, to: string])[] = [
  [
    ASK_FOR_PRODUCTS,
    'search nothing, and end with one sentence that tells the owner to fill in that section',
  ],
  [ASK_FOR_TICKERS, 'end with one sentence that tells the owner to add tickers to the watchlist'],
];

/** A scheduled run has no form, so it could never be given an input. */
export const toScheduledRequirements = (
  requirements: AuthoringRequirements,
  { cron, timezone, humanLabel }: Schedule,
): AuthoringRequirements => ({
  ...requirements,
  cadence: { kind: 'schedule', cron, timezone, humanLabel },
  inputs: [],
});

/** The plan for a run that has no form and nobody to ask. */
export function toScheduledPlan(
  plan: SemanticPlan,
  { title }: { title: string },
): { plan: SemanticPlan; rewrittenOpIds: string[] } {
  const rewrites = [
    [RUN_INPUT_ANCHOR, UNATTENDED_PROFILE_CLAUSE] as const,
    [SCORE_INPUT_ANCHOR, SCORE_PROFILE_REPLACEMENT] as const,
    ...ASK_FALLBACK_REWRITES,
  ];
  const rewrittenOpIds: string[] = [];
  const operations = plan.operations.map((manual) => {
    // The search value is a plain string, so just the first occurrence of a phrase in a goal is
    // swapped, and an absent phrase leaves the goal as it was.
    let { goal } = manual;
    for (const [from, to] of rewrites) goal = goal.replace(from, to);
    if (goal === manual.goal) return manual;
    rewrittenOpIds.push(manual.id);
    return { ...manual, goal };
  });
  return { plan: { ...plan, title, operations }, rewrittenOpIds };
}
