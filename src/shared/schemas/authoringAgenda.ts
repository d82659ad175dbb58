/*
 * Checks an agenda for one planning session: its phase and status, the moves open to the planner,
 * and what has gone stale. The required action and the suggested ones draw on the same list of
 * actions, so a name added there is accepted in both places. A summary over 280 characters, or a
 * fifth suggestion or reason, fails the parse; nothing is cut to fit.
 */
import { z } from 'zod';
import { AuthoringPhaseSchema } from './authoringState.ts';

export const AuthoringActionSchema = z.enum([
  'ask_user',
  'revise_requirements',
  'propose_semantic_plan',
  'answer_compile_question',
  'run_chain_rehearsal',
  'mock_side_effect_step',
  'promote_playbook',
  'save_anyway',
  'suggest_start_compile',
  'cancel_compile',
]);
export type AuthoringAction = z.infer<typeof AuthoringActionSchema>;

export const AuthoringAgendaStatusSchema = z.enum(['continue', 'waiting_for_user', 'blocked', 'complete']);
export type AuthoringAgendaStatus = z.infer<typeof AuthoringAgendaStatusSchema>;

export const AuthoringAgendaStaleArtifactSchema = z.enum([
  'requirements',
  'semantic_plan',
  'compile_result',
  'rehearsal_evidence',
  'readiness',
]);
export type AuthoringAgendaStaleArtifact = z.infer<typeof AuthoringAgendaStaleArtifactSchema>;

/** What the planner is told about the state of a session and its next moves. */
export const AuthoringAgendaSchema = z.object({
  phase: AuthoringPhaseSchema,
  status: AuthoringAgendaStatusSchema,
  summary: z.string().max(280),
  /** Only where safety or correctness leaves no choice. */
  requiredAction: AuthoringActionSchema.optional(),
  suggestedActions: z.array(AuthoringActionSchema).max(4).default([]),
  staleArtifacts: z.array(AuthoringAgendaStaleArtifactSchema).default([]),
  completionReasons: z.array(z.string()).max(4).default([]),
});
/**
 * The type after parsing: the three lists with defaults are present here, empty if the input left
 * them out.
 */
export type AuthoringAgenda = z.infer<typeof AuthoringAgendaSchema>;
