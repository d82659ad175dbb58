import type { CompilationError } from '#shared/schemas/compilationError.ts';
import {
  checkDataflowShapeCompatibility,
  checkFromFieldReachability,
  checkRawWithoutExtractor,
  checkRequiredInputsWired,
} from './dataflowChecks.ts';
import type { Invariant, InvariantContext } from './invariantContext.ts';
import { checkActionTypeToolAlignment, checkSideEffectPolicy } from './policyChecks.ts';
import { checkDedupLoopCloses, checkIdentityFieldReachable, checkMultiSourceMerge } from './recordChecks.ts';
import {
  checkFinalizeAfterConsumer,
  checkMissingStaging,
  checkOutputKeyJudgmentStaging,
  checkStagingCollectionAlignment,
} from './stagingChecks.ts';
import {
  checkDagAcyclic,
  checkForwardReferences,
  checkRegexValidity,
  checkStepCount,
  checkToolReachability,
  checkUnsupportedActionTypes,
} from './structureChecks.ts';
import {
  checkDeliveryBeforeArtifact,
  checkJudgmentWithImperativeGoal,
  checkUnboundDeliveryJudgment,
} from './wordingChecks.ts';

/** The order matters: screens show the first error, and the first of a step can explain the others. */
const INVARIANTS: readonly Invariant[] = [
  checkStepCount,
  checkToolReachability,
  checkRegexValidity,
  checkDagAcyclic,
  checkForwardReferences,
  checkUnsupportedActionTypes,
  checkSideEffectPolicy,
  checkActionTypeToolAlignment,
  checkMissingStaging,
  checkStagingCollectionAlignment,
  checkFromFieldReachability,
  checkOutputKeyJudgmentStaging,
  checkRequiredInputsWired,
  checkRawWithoutExtractor,
  checkUnboundDeliveryJudgment,
  checkJudgmentWithImperativeGoal,
  checkDeliveryBeforeArtifact,
  checkFinalizeAfterConsumer,
  checkMultiSourceMerge,
  checkIdentityFieldReachable,
  checkDedupLoopCloses,
  checkDataflowShapeCompatibility,
];

/** Everything that would keep a well-formed plan from running as it is meant. Repairs nothing. */
export const runInvariants = (context: InvariantContext): CompilationError[] =>
  INVARIANTS.flatMap((check) => check(context));
