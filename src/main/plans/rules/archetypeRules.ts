/*
 * Holds, as plain data, what speaks for and against each plan archetype. Every test looks at
 * nothing but the `ArchetypeSignals`, so a rule can be changed without touching how the signals
 * are gathered. The requirements overlap: one set of signals can satisfy those of several
 * archetypes, and the points are there to tell these apart.
 */
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { PlanArchetype } from '#shared/schemas/planVocabulary.ts';

/** What a plan and its requirements give away about the plan's shape. */
export interface ArchetypeSignals {
  cadence: AuthoringRequirements['cadence']['kind'];
  /**
   * Not interchangeable with `distinctSourceCount`: at most one here earns points for
   * `single_call_delivery`, while more than one there is required for `fanout_aggregate`.
   */
  sourceCount: number;
  recordOpCount: number;
  distinctSourceCount: number;
  hasStaging: boolean;
  hasAggregate: boolean;
  hasRanking: boolean;
  /**
   * Pulls in several directions: it earns 3 points for `record_pipeline` and for
   * `monitoring_watcher`, withholds 2 from `fanout_aggregate` and rules out
   * `single_call_delivery`.
   */
  crossRunDedup: boolean;
  mutatesExisting: boolean;
  hasDrafting: boolean;
  consequential: boolean;
  hasApprovalGate: boolean;
  hasVerification: boolean;
  hasUserInputs: boolean;
  outputShape: AuthoringRequirements['output']['shape'];
  destinationKind: AuthoringRequirements['output']['destination']['kind'];
}

type Test = (signals: ArchetypeSignals) => boolean;

interface ArchetypeRule {
  /** Each with the reason that rules the archetype out when it fails. */
  requires: readonly (readonly [Test, string])[];
  /**
   * A test that fails here only withholds its points.
   */
  scores: readonly (readonly [Test, points: number, reason: string])[];
}

/**
 * `as const` keeps this a pair; without it the type would widen to an array, which does not fit
 * `requires`.
 */
const findsRecords = [(s: ArchetypeSignals) => s.recordOpCount > 0, 'nothing finds records'] as const;

/**
 * A scheduled plan that finds, stages and remembers records has 4 + 3 = 7 points as a
 * `record_pipeline` but 3 as a `monitoring_watcher`. Without staging, and with a consequential
 * action, it has 3 against 3 + 3 = 6. `custom` requires nothing and scores nothing, so it is never
 * ruled out and never earns a point. The `Record` type demands an entry for every archetype.
 */
export const ARCHETYPE_RULES: Record<PlanArchetype, ArchetypeRule> = {
  record_pipeline: {
    requires: [findsRecords],
    scores: [
      [(s) => s.hasStaging, 4, 'stages records'],
      [(s) => s.crossRunDedup, 3, 'remembers records across runs'],
      [(s) => s.hasRanking, 1, 'ranks records'],
      [(s) => s.outputShape === 'records' || s.destinationKind === 'pack_records', 2, 'publishes records'],
    ],
  },
  fanout_aggregate: {
    requires: [[(s) => s.distinctSourceCount > 1, 'fewer than two sources']],
    scores: [
      [(s) => s.hasAggregate, 4, 'joins several sources'],
      [(s) => !s.crossRunDedup, 2, 'starts afresh in every run'],
    ],
  },
  monitoring_watcher: {
    requires: [findsRecords, [(s) => s.cadence === 'schedule', 'runs on no schedule']],
    scores: [
      [(s) => s.crossRunDedup, 3, 'looks for what is new'],
      [(s) => s.consequential && !s.hasStaging, 3, 'alerts without collecting'],
    ],
  },
  single_call_delivery: {
    requires: [[(s) => !s.crossRunDedup && !s.hasStaging, 'handles a stream of records']],
    scores: [
      [(s) => s.hasDrafting, 3, 'drafts one result'],
      [(s) => s.sourceCount <= 1, 2, 'has at most one source'],
      [(s) => s.hasUserInputs, 1, 'starts from run inputs'],
      [(s) => s.consequential, 2, 'delivers the result'],
    ],
  },
  document_update: {
    requires: [[(s) => s.mutatesExisting, 'touches no document']],
    scores: [
      [(s) => s.recordOpCount === 0, 3, 'works on a document of the workspace'],
      [(s) => !s.hasDrafting, 3, 'drafts nothing new'],
    ],
  },
  evidence_document: {
    requires: [[(s) => s.hasDrafting && s.hasVerification, 'reviews no draft']],
    scores: [
      [(s) => s.mutatesExisting, 4, 'reviews and revises a draft'],
      [(s) => s.hasAggregate, 2, 'prepares its evidence first'],
      [(s) => s.outputShape === 'file', 2, 'ends in a file'],
    ],
  },
  human_approval: {
    requires: [[(s) => s.hasApprovalGate, 'asks for no approval']],
    scores: [
      [(s) => s.consequential, 3, 'a person decides before it acts'],
      [(s) => !s.hasDrafting, 3, 'is about the decision alone'],
    ],
  },
  custom: { requires: [], scores: [] },
};
