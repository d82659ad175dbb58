/*
 * Procedures for the later part of authoring: rehearsing a chain, asking whether a session is
 * ready, promoting it, and forking a playbook. They hold no logic of their own; the validated
 * input goes straight to the authoring module. A fork starts from a playbook id, so it is guarded
 * by workspace instead of by session.
 */
import { z } from 'zod';
import {
  buildPromoteReadiness,
  forkPlaybook,
  promoteAuthoringSession,
  startChainRehearsal,
  syncChainRehearsalStatus,
} from '#main/authoring/index.ts';
import { inWorkspace } from '../procedure.ts';
import { ofSession } from './guards.ts';

export const promotionProcedures = {
  startChainRehearsal: ofSession
    .input(z.object({ agentId: z.string().optional() }))
    .mutation(({ input }) => startChainRehearsal(input)),

  getChainRehearsal: ofSession.query(({ input }) => syncChainRehearsalStatus(input.authoringSessionId)),

  promoteReadiness: ofSession.query(({ input }) => buildPromoteReadiness(input.authoringSessionId)),

  promote: ofSession
    .input(
      z.object({ promotedBy: z.string(), listed: z.boolean().optional(), programId: z.string().optional() }),
    )
    .mutation(({ input }) => promoteAuthoringSession(input)),

  forkPlaybook: inWorkspace
    .input(z.object({ createdBy: z.string(), playbookId: z.string(), runId: z.string().optional() }))
    .mutation(({ input }) => forkPlaybook(input)),
};
