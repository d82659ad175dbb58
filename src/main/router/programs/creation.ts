/*
 * Lists a workspace's programs, archives them and brings them back, and takes the owner's words
 * through drafting to a new room. Text is trimmed and measured by the schemas, so the setup
 * functions receive it already cut to shape. Listing works without any input and then falls back
 * to the default workspace, while the other procedures insist on what they need. Archiving is one
 * switch: true stores the status 'archived' and false stores 'active'.
 */
import { z } from 'zod';
import {
  createCustomProgram,
  createFromIntent,
  getWorkspaceProgram,
  improveDraftGuardrails,
  improveGuardrails,
  listArchivedPrograms,
  listWorkspacePrograms,
  proposeFromIntent,
  reviseRoomSetupGoal,
  setStoredProgramStatus,
} from '#main/rooms/setup/index.ts';
import {
  CHARTER_GOAL_MAX,
  CHARTER_GUARDRAILS_MAX,
  createCustomProgramInputSchema,
} from '#shared/rooms/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure } from '../procedure.ts';

/**
 * The list procedure makes this partial and optional, so both a missing input and an empty object
 * lead to DEFAULT_WORKSPACE_ID.
 */
const inWorkspace = z.object({ workspaceId: z.string() });
const ofRoom = inWorkspace.extend({ programId: z.string() });
/**
 * Trimming comes before the length checks: three spaces become an empty text and get the message,
 * and the 4000 characters are counted without the outer blanks.
 */
const ofIntent = inWorkspace.extend({
  intent: z.string().trim().min(1, 'Say what the room should look after').max(4000),
});
/**
 * An empty goal passes this schema. Revising a setup's goal adds min(1), so blanks alone fail
 * there, while improving draft guardrails accepts an empty goal or none.
 */
const goalText = z.string().trim().max(CHARTER_GOAL_MAX);
// A draft that is too long is one to be improved.
const draft = z.string().max(4 * CHARTER_GUARDRAILS_MAX);

/** The programs of a workspace, and how new ones are drafted and created. */
export const creationProcedures = {
  list: procedure
    .input(inWorkspace.partial().optional())
    .query(({ input }) => listWorkspacePrograms(input?.workspaceId ?? DEFAULT_WORKSPACE_ID)),
  getById: procedure
    .input(inWorkspace.extend({ id: z.string() }))
    .query(({ input }) => getWorkspaceProgram(input.workspaceId, input.id)),
  listArchived: procedure.input(inWorkspace).query(({ input }) => listArchivedPrograms(input.workspaceId)),
  setProgramArchived: procedure
    .input(ofRoom.extend({ archived: z.boolean() }))
    .mutation(({ input }) =>
      setStoredProgramStatus(input.workspaceId, input.programId, input.archived ? 'archived' : 'active'),
    ),
  create: procedure.input(createCustomProgramInputSchema).mutation(({ input }) => createCustomProgram(input)),
  proposeFromIntent: procedure
    .input(ofIntent)
    .mutation(({ input }) => proposeFromIntent(input.workspaceId, input.intent)),
  reviseRoomSetupGoal: procedure
    .input(
      inWorkspace.extend({
        setupId: z.string(),
        expectedRevision: z.number().int().positive(),
        goalText: goalText.min(1),
      }),
    )
    .mutation(({ input }) => reviseRoomSetupGoal(input)),
  createFromIntent: procedure
    .input(ofIntent.extend({ leadAgentId: z.string().optional(), ignorePackMatch: z.boolean().optional() }))
    .mutation(({ input }) => createFromIntent(input)),
  improveGuardrails: procedure
    .input(ofRoom.extend({ draft }))
    .mutation(({ input }) => improveGuardrails(input.workspaceId, input.programId, input.draft)),
  improveDraftGuardrails: procedure
    .input(
      inWorkspace.extend({
        programName: z.string().max(200).optional(),
        goalText: goalText.optional(),
        draft,
      }),
    )
    .mutation(({ input }) => improveDraftGuardrails(input)),
};
