import { z } from 'zod';

export const AuthoringStateSchema = z.enum([
  'drafting',
  'awaiting_repair',
  'ready',
  'promoting',
  'promoted',
  'abandoned',
]);
export type AuthoringState = z.infer<typeof AuthoringStateSchema>;

/** From each state to those it may move to; a state may stay what it is only where it names itself. */
export const SESSION_TRANSITIONS: Readonly<Record<AuthoringState, readonly AuthoringState[]>> = {
  drafting: ['drafting', 'awaiting_repair', 'ready', 'promoting', 'abandoned'],
  awaiting_repair: ['drafting', 'awaiting_repair', 'ready', 'abandoned'],
  ready: ['drafting', 'ready', 'promoting', 'abandoned'],
  promoting: ['ready', 'promoted'],
  promoted: [],
  abandoned: [],
};

export const AuthoringStepStateSchema = z.enum([
  'proposed',
  'testing',
  'validated',
  'failed',
  'repaired',
  'demoted',
  'blocked',
  'blocked_on_upstream',
]);
export type AuthoringStepState = z.infer<typeof AuthoringStepStateSchema>;

/** `proposed` and `failed` reach `validated` directly when the owner accepts a write step untested. */
export const STEP_TRANSITIONS: Readonly<Record<AuthoringStepState, readonly AuthoringStepState[]>> = {
  proposed: ['proposed', 'testing', 'demoted', 'validated', 'blocked_on_upstream'],
  testing: ['proposed', 'validated', 'repaired', 'failed', 'blocked', 'blocked_on_upstream'],
  validated: ['proposed', 'testing', 'demoted', 'validated', 'blocked_on_upstream'],
  failed: ['testing', 'repaired', 'blocked', 'demoted', 'proposed', 'validated', 'blocked_on_upstream'],
  repaired: ['testing', 'validated', 'demoted', 'proposed', 'blocked_on_upstream'],
  blocked: ['testing', 'failed', 'demoted'],
  blocked_on_upstream: ['proposed', 'testing', 'demoted'],
  demoted: ['proposed'],
};

/** Where a session stands for the planner and the window; derived, never stored. */
export const AuthoringPhaseSchema = z.enum([
  'requirements',
  'semantic_plan',
  'compile_questions',
  'compiled',
  'compiling',
  'rehearsing',
  'readiness',
  'complete',
]);
export type AuthoringPhase = z.infer<typeof AuthoringPhaseSchema>;
