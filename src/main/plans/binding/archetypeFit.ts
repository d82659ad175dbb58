/*
 * Scores a semantic plan against the rules of each archetype and reports whether the declared one
 * comes out on top. assessArchetypeFit derives signals from the plan and its requirements, ranks
 * the archetypes by them and rates how clear the result is. archetypeFitDecision then puts that
 * assessment into words as a compile decision.
 */
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import {
  PlanArchetypeSchema,
  type PlanArchetype,
  type SemanticOperationType,
} from '#shared/schemas/planVocabulary.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { SUPPORTED_ARCHETYPES } from '../compileErrors.ts';
import { ARCHETYPE_RULES, type ArchetypeSignals } from '../rules/archetypeRules.ts';
import { isRetrieval } from './binder.ts';

/** In points. */
const CONFIDENCE_FLOOR = 5;
/**
 * A lead smaller than this is contested: 7 against 6 is a near tie, 7 against 5 is not.
 */
const NEAR_TIE = 2;

/**
 * With disqualifiedBy set, the score is 0 and there are no reasons, as the scoring rules were not
 * run.
 */
interface ArchetypeScore {
  archetype: PlanArchetype;
  score: number;
  reasons: string[];
  disqualifiedBy?: string;
}

/**
 * Keeps the full ranking and the signals beside the verdict, so that a surprising recommendation
 * can be traced to its causes.
 */
interface ArchetypeFit {
  declared: PlanArchetype;
  recommended: PlanArchetype;
  confidence: 'high' | 'low';
  agrees: boolean;
  recommendedIsBindable: boolean;
  /** Best first. */
  scores: ArchetypeScore[];
  signals: ArchetypeSignals;
}

function deriveArchetypeSignals(
  { operations }: SemanticPlan,
  { cadence, sources, entity, window, inputs, output }: AuthoringRequirements,
): ArchetypeSignals {
  const has = (...types: SemanticOperationType[]) => operations.some(({ type }) => types.includes(type));
  const recordOps = operations.filter(isRetrieval);
  // A retrieval that names no source counts as a source of its own, under its operation id.
  // Operations reading a, then a and b, then nothing named give three distinct sources.
  const origins = recordOps.flatMap(({ id, sourceRefs }) => (sourceRefs.length > 0 ? sourceRefs : id));
  return {
    cadence: cadence.kind,
    sourceCount: sources.length,
    recordOpCount: recordOps.length,
    distinctSourceCount: new Set(origins).size,
    hasStaging: has('stage_records'),
    hasAggregate: has('aggregate'),
    hasRanking: has('rank_records'),
    crossRunDedup: has('filter_unseen') || Boolean(entity?.dedupStream) || window?.kind === 'since_last_run',
    mutatesExisting: has('edit_artifact', 'write_artifact', 'read_artifact'),
    hasDrafting: has('draft_artifact', 'draft_message'),
    consequential: has('send_message', 'emit_records'),
    hasApprovalGate: has('ask_approval'),
    hasVerification: has('verify'),
    hasUserInputs: inputs.length > 0,
    outputShape: output.shape,
    destinationKind: output.destination.kind,
  };
}

function scoreArchetypes(signals: ArchetypeSignals): ArchetypeScore[] {
  const scores = PlanArchetypeSchema.options.map((archetype): ArchetypeScore => {
    const { requires, scores: rules } = ARCHETYPE_RULES[archetype];
    // The first requirement that fails settles the matter, and its label is the one reported even
    // if later ones would fail too.
    const failed = requires.find(([test]) => !test(signals));
    if (failed) return { archetype, score: 0, reasons: [], disqualifiedBy: failed[1] };
    // A rule is a test, its points and its reason. Points add up over the rules that hold, and
    // their reasons keep the order of the rules.
    const fired = rules.filter(([test]) => test(signals));
    const score = fired.reduce((sum, [, points]) => sum + points, 0);
    return { archetype, score, reasons: fired.map(([, , reason]) => reason) };
  });
  // Equal scores are ordered by name, so the recommendation does not depend on the order of the
  // schema's options.
  return scores.toSorted((a, b) => b.score - a.score || (a.archetype < b.archetype ? -1 : 1));
}

/** Whether the plan looks like the archetype that it declares. Nothing depends on the answer. */
export function assessArchetypeFit(plan: SemanticPlan, requirements: AuthoringRequirements): ArchetypeFit {
  const signals = deriveArchetypeSignals(plan, requirements);
  const scores = scoreArchetypes(signals);
  const [best = 0, runnerUp = 0] = scores.map(({ score }) => score);
  // A runner-up without points is no rival. Scores of 5 and 4 are contested and give low
  // confidence, 5 and 3 give high. Scores of 1 and 0 are uncontested but stay low, being under the
  // floor.
  const isContested = runnerUp > 0 && best - runnerUp < NEAR_TIE;
  // When all scores are 0, this is merely the first name in order, and the low confidence is what
  // tells the reader so.
  const recommended = scores[0]?.archetype ?? plan.archetype;
  return {
    declared: plan.archetype,
    recommended,
    confidence: best >= CONFIDENCE_FLOOR && !isContested ? 'high' : 'low',
    agrees: recommended === plan.archetype,
    recommendedIsBindable: SUPPORTED_ARCHETYPES.some((supported) => supported === recommended),
    scores,
    signals,
  };
}

/**
 * Words the fit for the compile record. Agreement and disagreement differ in the text alone, and
 * the flags are the same for both.
 */
export function archetypeFitDecision(fit: ArchetypeFit): CompileDecision {
  const { declared, recommended, confidence, scores } = fit;
  const why = `(${confidence} confidence; ${scores[0]?.reasons.join('; ') || 'no specific signal'})`;
  // Used just when the plan and the signals disagree; a matching archetype is reported without
  // this remark.
  const unbound = fit.recommendedIsBindable
    ? ''
    : ' — and that archetype has no binder, so this plan compiles as the nearest implemented shape';
  const finding = fit.agrees
    ? `archetype "${declared}" matches the plan's signals ${why}`
    : `planner declared "${declared}"; signals score "${recommended}" higher ${why}${unbound}`;
  // Archetypes without points are left out, so a disqualified one does not appear here.
  const line = scores
    .flatMap(({ archetype, score }) => (score > 0 ? `${archetype}=${score}` : []))
    .join(', ');
  return {
    kind: 'archetype_fit_scored',
    detail: `${finding}. Scores: ${line}.`,
    silent: true,
    overridable: false,
  };
}
