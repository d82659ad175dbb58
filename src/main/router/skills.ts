/*
 * Passes checked input for skills to the runtime: listing, creating, changing, deleting and
 * drafting. Drafting is a subscription, and it hands over the abort signal along with the input so
 * that the runtime can notice when the listener leaves.
 */
import { z } from 'zod';
import { createSkillRow, deleteSkill, draftSkill, listSkills, updateSkill } from '#main/runtime/index.ts';
import {
  SkillCreateSchema,
  SkillGenerateStreamInputSchema,
  SkillUpdateSchema,
} from '#shared/schemas/skill.ts';
import { procedure, router } from './procedure.ts';

/** Packages of instructions that agents are given when they fit the task. */
export const skillsRouter = router({
  list: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => listSkills(input.workspaceId)),
  create: procedure.input(SkillCreateSchema).mutation(({ input }) => createSkillRow(input)),
  update: procedure.input(SkillUpdateSchema).mutation(({ input }) => updateSkill(input)),
  delete: procedure.input(z.object({ id: z.string() })).mutation(({ input }) => {
    // Its result is not passed on; the caller learns only that no error was thrown here.
    deleteSkill(input.id);
    return { success: true };
  }),
  generateStream: procedure
    .input(SkillGenerateStreamInputSchema)
    .subscription(({ input, signal }) => draftSkill(input, signal)),
});
