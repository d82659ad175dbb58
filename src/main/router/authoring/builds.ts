/*
 * Defines the procedures that start, follow, cancel and repair builds and that pass on decisions
 * about their steps. Guards are stacked: the workspace comes first, then the session's place in
 * it, then the session's mode, and each stage adds its own fields to the input. Decisions and
 * cancellation name a compile session instead of an authoring session, so they pass the workspace
 * guard alone and hand their workspace on with the input.
 */
import { z } from 'zod';
import {
  authoringSessionService,
  buildPlaybook,
  buildStep,
  cancelBuild,
  getBuildStatus,
  requestCompileRepair,
  resolveConvergence,
  resolveStepReview,
} from '#main/authoring/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { CompileStepReviewDecisionSchema } from '#shared/schemas/compileEvents.ts';
import { PhysicalStepSchema } from '#shared/schemas/physicalStep.ts';
import { inWorkspace } from '../procedure.ts';
import { ofSession } from './guards.ts';

/**
 * Builds on ofSession, so a session of another workspace is turned away before its mode is looked
 * up or named in an error. `name` serves the message only, as in: runBuildStep requires a
 * semantic_ir authoring session (was: legacy).
 */
const ofSemanticSession = (name: string) =>
  ofSession.use(({ input, next }) => {
    const { authoringMode } = authoringSessionService.getById(input.authoringSessionId);
    if (authoringMode === 'semantic_ir') return next();
    throw new ServiceError(
      'FORBIDDEN',
      `${name} requires a semantic_ir authoring session (was: ${authoringMode})`,
    );
  });

const BuildSchema = z.object({ mock: z.boolean().optional(), capSeconds: z.number().optional() });

/**
 * The part that both kinds of decision share; each adds a `decision` with its own set of values. A
 * revision of 0 is valid and differs from leaving it out.
 */
const DecisionSchema = z.object({
  compileSessionId: z.string(),
  stepId: z.string(),
  expectedRevision: z.int().nonnegative().optional(),
  editedStep: PhysicalStepSchema.optional(),
  note: z.string().optional(),
});

/** Aborting the call of a build ends only the wait; `cancelCompileSession` ends the build. */
export const buildProcedures = {
  runBuildStep: ofSemanticSession('runBuildStep')
    .input(BuildSchema.extend({ stepId: z.string() }))
    .mutation(({ input, signal }) => buildStep(input, { ...input, signal })),

  getBuildStatus: ofSemanticSession('getBuildStatus')
    .input(z.object({ stepId: z.string().optional(), compileSessionId: z.string().optional() }))
    .mutation(({ input, signal }) => getBuildStatus(input, { ...input, signal })),

  runBuildPlaybook: ofSemanticSession('runBuildPlaybook')
    .input(BuildSchema.extend({ budgetMaxUsd: z.number().optional() }))
    .mutation(({ input, signal }) => buildPlaybook(input, { ...input, signal })),

  cancelCompileSession: inWorkspace
    .input(z.object({ compileSessionId: z.string(), reason: z.string() }))
    .mutation(({ input }) => cancelBuild(input)),

  resolveStepReview: inWorkspace
    .input(
      DecisionSchema.extend({
        decision: CompileStepReviewDecisionSchema,
        runId: z.string().optional(),
        outputHash: z.string().optional(),
        alternativeId: z.string().optional(),
      }),
    )
    .mutation(({ input }) => resolveStepReview(input)),

  resolveConvergence: inWorkspace
    .input(DecisionSchema.extend({ decision: z.enum(['skip', 'edit', 'keep_trying', 'cancel']) }))
    .mutation(({ input }) => resolveConvergence(input)),

  requestCompileRepair: ofSession
    .input(
      z.object({
        scope: z.enum(['step', 'all']),
        errorIds: z.array(z.string()),
        stepId: z.string().optional(),
      }),
    )
    .mutation(({ input }) => requestCompileRepair(input)),
};
