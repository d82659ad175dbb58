/*
 * Tries values at or just past a limit on schemas from several files, and looks only at whether
 * they parse. Most rows spread one of the base objects below and change a single field, so the
 * base objects must stay valid: otherwise the refusals would still pass, but for the wrong reason.
 */
import { expect, test } from 'vitest';
import type { ZodType } from 'zod';
import { AuthoringAgendaSchema } from './authoringAgenda.ts';
import { RunCompileOverrideSchema } from './compilationError.ts';
import { CompileStepAwaitingReviewPayloadSchema, PhaseAcknowledgedPayloadSchema } from './compileEvents.ts';
import { SessionCadenceSchema } from './sessionRequirements.ts';

const agenda = { phase: 'compiled', status: 'continue', summary: 'Ready to build.' };
/**
 * Lacks `ackedAt`, which the schema requires, so each row that uses it has to add one. Only the
 * form ending in `Z` is accepted.
 */
const override = { errorId: 'e', code: 'tool_unresolved', ackedBy: 'owner' };
const review = {
  compileSessionId: 'c',
  stepId: 's',
  attemptNumber: 1,
  workflowRunId: null,
  outputHash: null,
};
/**
 * A missing key is not the same as null: `review` passes with a null run, while this copy without
 * the key is refused.
 */
const { workflowRunId: _absent, ...withoutRun } = review;
const acknowledged = { phase: 'semantic', revision: 0, acknowledgedAt: '2026-01-01T00:00:00Z' };

test.each<[string, ZodType, unknown, boolean]>([
  ['a summary of 280 characters', AuthoringAgendaSchema, { ...agenda, summary: 'x'.repeat(280) }, true],
  ['a summary of 281 characters', AuthoringAgendaSchema, { ...agenda, summary: 'x'.repeat(281) }, false],
  [
    'five suggested actions',
    AuthoringAgendaSchema,
    { ...agenda, suggestedActions: Array.from({ length: 5 }, () => 'ask_user') },
    false,
  ],
  ['Saturday', SessionCadenceSchema, { kind: 'weekly', dayOfWeek: 6 }, true],
  ['an eighth day of the week', SessionCadenceSchema, { kind: 'weekly', dayOfWeek: 7 }, false],
  ['a month without a first day', SessionCadenceSchema, { kind: 'monthly', dayOfMonth: 0 }, false],
  ['every day at any time', SessionCadenceSchema, { kind: 'daily' }, true],
  ['a time in UTC', RunCompileOverrideSchema, { ...override, ackedAt: '2026-01-01T08:00:00.000Z' }, true],
  ['a time without a zone', RunCompileOverrideSchema, { ...override, ackedAt: '2026-01-01T08:00:00' }, false],
  ['a local time', RunCompileOverrideSchema, { ...override, ackedAt: '2026-01-01T08:00:00+02:00' }, false],
  ['a candidate that never ran', CompileStepAwaitingReviewPayloadSchema, review, true],
  ['a candidate that says nothing of its run', CompileStepAwaitingReviewPayloadSchema, withoutRun, false],
  ['a zeroth attempt', CompileStepAwaitingReviewPayloadSchema, { ...review, attemptNumber: 0 }, false],
  [
    'before the first event',
    PhaseAcknowledgedPayloadSchema,
    { ...acknowledged, acknowledgedAtSequence: -1 },
    true,
  ],
  ['before that', PhaseAcknowledgedPayloadSchema, { ...acknowledged, acknowledgedAtSequence: -2 }, false],
])('%s', (_name, schema, value, accepted) => {
  // `safeParse` reports a refusal instead of throwing, so accepted and refused rows can share one
  // assertion.
  expect(schema.safeParse(value).success).toBe(accepted);
});
