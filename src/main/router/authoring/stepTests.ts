/*
 * Procedures with which an owner tests the steps of a draft and deals with the result: run one
 * step or a step with those before it, acknowledge a skip, take or refuse a repair, or switch to
 * an alternative. Small schemas are combined by chaining and extending, and the merged input is
 * handed to the authoring module.
 */
import { z } from 'zod';
import {
  acknowledgeSkip,
  applyAlternative,
  applyRepair,
  proposeAlternativesFor,
  rejectRepair,
  testGraphPrefix,
  testStepForOwner,
} from '#main/authoring/index.ts';
import { ofSession } from './guards.ts';

const values = z.record(z.string(), z.unknown()).optional();
/**
 * Chained inputs are merged, so a step id comes on top of what the session guard already demands.
 */
const ofStep = ofSession.input(z.object({ stepId: z.string() }));
/**
 * Here the revision is required, so a caller has to say which state of the step it saw. `testStep`
 * accepts it as an option instead.
 */
const Guarded = z.object({ expectedRevision: z.int() });
/**
 * Confirmation is a field of its own beside the sample inputs, so a value inside them cannot stand
 * in for it.
 */
const Test = z.object({ sampleInputs: values, confirmWrite: z.boolean().optional() });
const repairEventId = z.string();

export const stepTestProcedures = {
  testStep: ofStep
    .input(Test.extend({ mode: z.enum(['real', 'mock']).optional(), expectedRevision: z.int().optional() }))
    .mutation(({ input }) => testStepForOwner(input)),

  testGraphPrefix: ofSession
    .input(
      z.object({
        throughStepId: z.string(),
        mode: z.enum(['fixture', 'sandbox']).optional(),
        sampleInputs: values,
      }),
    )
    .mutation(({ input }) => testGraphPrefix(input)),

  acknowledgeSkip: ofStep.input(Guarded).mutation(({ input }) => acknowledgeSkip(input)),

  applyRepair: ofStep.input(Test.extend({ repairEventId })).mutation(({ input }) => applyRepair(input)),

  rejectRepair: ofStep.input(Guarded.extend({ repairEventId })).mutation(({ input }) => rejectRepair(input)),

  proposeAlternatives: ofStep
    .input(z.object({ failureContext: z.string().max(10_000).optional() }))
    .mutation(({ input }) =>
      proposeAlternativesFor(input.authoringSessionId, input.stepId, input.failureContext),
    ),

  applyAlternative: ofStep
    .input(
      Guarded.extend({
        alternative: z.object({
          toolName: z.string().optional(),
          connectionId: z.string().optional(),
          proposedStaticInputs: values,
        }),
      }),
    )
    .mutation(({ input }) => applyAlternative(input)),
};
