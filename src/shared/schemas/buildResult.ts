/*
 * Describes how the build of one step or of a whole playbook ended. Only the failure class can be
 * checked at run time; the other shapes exist for the compiler alone.
 */
import { z } from 'zod';

/** Whose move it is after a build without a working step. */
export const BuildFailureClassSchema = z.enum([
  'wiring',
  'invariant',
  'structural',
  'ambiguous',
  'user_owned',
  'side_effect_blocked',
]);
export type BuildFailureClass = z.infer<typeof BuildFailureClassSchema>;

/**
 * The target is combined with every variant, so it does not narrow anything; switch on `kind`
 * before reading the question, reason or edit.
 */
export type RecommendedChange = { target: 'user' | 'tool_binding' | 'operation' } & (
  | { kind: 'ask_user'; userQuestion: string }
  | { kind: 'retry_with_input'; inputField: 'side_effect_consent'; userQuestion: string }
  | { kind: 'stop'; reason: string }
  | { kind: 'revise_step'; proposedEdit: string }
);

interface OfStep {
  stepId: string;
  /** Empty when no build was started. */
  compileSessionId: string;
}

interface Figures {
  observation: string;
  attempts: number;
  costUsd: number;
  elapsedMs: number;
}

export interface BuildStepFailure extends OfStep, Figures {
  ok: false;
  status: 'failed' | 'needs_input' | 'cancelled';
  failureClass: BuildFailureClass;
  recommendedChange: RecommendedChange;
  latestFailure: { errorMessage: string; errorCode?: string | undefined };
  loopDetected?: true;
}

/**
 * `ok: true` does not promise figures: a step still running in the background has no cost or
 * attempts, so rule out that status first.
 */
export type BuildStepResult =
  | BuildStepFailure
  /** `mocked`: it passed, but what it writes was not written. `awaiting_review`: the owner has yet to accept it. */
  | (OfStep & Figures & { ok: true; status: 'validated' | 'mocked' | 'skipped' | 'awaiting_review' })
  | (OfStep & { ok: true; status: 'running_in_background'; capSeconds: number; note: string });

/**
 * Here the type does not tie `ok` to `status`, so whoever fills it in must keep the two
 * consistent.
 */
export interface BuildPlaybookResult {
  ok: boolean;
  status: 'completed' | 'completed_with_skips' | 'running_in_background' | 'failed' | 'cancelled';
  compileSessionId: string;
  stepResults: {
    stepId: string;
    status: 'validated' | 'mocked' | 'skipped' | 'blocked_on_upstream' | 'failed' | 'not_built';
    attempts: number;
  }[];
  observation: string;
  recommendedChange?: RecommendedChange;
  costUsd: number;
  elapsedMs: number;
}
