/*
 * Lists, changes, copies, deletes and checks playbooks by handing validated input to the runtime
 * and engine modules. Validation and critique accept either a stored playbook or an unsaved draft,
 * so an edit can be checked before it is saved. Updates from here are marked `byOwner`.
 */
import { z } from 'zod';
import { critiquePlaybook, validatePlaybook } from '#main/engine/index.ts';
import {
  deletePlaybook,
  duplicatePlaybook,
  getPlaybook,
  listPlaybooks,
  regenerateNames,
  updatePlaybook,
} from '#main/runtime/index.ts';
import { PlaybookSchema, PlaybookUpdateSchema } from '#shared/schemas/playbook.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = z.object({ workspaceId: z.string() });
/**
 * This shape comes first in the unions, so input with both a `playbookId` and a `draft` is taken
 * as the stored playbook and the draft is dropped.
 */
const stored = inWorkspace.extend({ playbookId: z.string() });
/**
 * Every field of the draft may be absent, so a half-written playbook, even `{}`, passes the schema
 * and reaches the check.
 */
const unsaved = inWorkspace.extend({
  draft: PlaybookSchema.pick({
    name: true,
    description: true,
    instructions: true,
    defaultAgentId: true,
    steps: true,
    requiredTools: true,
    trigger: true,
    inputs: true,
    guardrails: true,
    finalOutput: true,
    sampleOutput: true,
  }).partial(),
});
/**
 * The status is limited here to these three values; another one fails before `updatePlaybook`
 * runs.
 */
const changes = PlaybookUpdateSchema.extend({ status: z.enum(['active', 'draft', 'archived']).optional() });
// An empty id is that of the runs without a playbook.
const byId = procedure.input(z.object({ id: z.string().min(1) }));

/** The recurring work that agents do for the owner. */
export const playbooksRouter = router({
  list: procedure.input(inWorkspace).query(({ input }) => listPlaybooks(input.workspaceId)),
  getById: byId.query(({ input }) => getPlaybook(input.id)),
  update: procedure.input(changes).mutation(({ input }) => updatePlaybook(input, { byOwner: true })),
  duplicate: byId.mutation(({ input }) => duplicatePlaybook(input.id)),
  delete: byId.mutation(({ input }) => {
    deletePlaybook(input.id);
    return { success: true };
  }),
  validate: procedure.input(z.union([stored, unsaved])).query(({ input }) => validatePlaybook(input)),
  critique: procedure.input(z.union([stored, unsaved])).mutation(({ input }) => critiquePlaybook(input)),
  regenerateNames: procedure
    .input(inWorkspace.extend({ dryRun: z.boolean().optional() }))
    .mutation(({ input }) => regenerateNames(input.workspaceId, input.dryRun)),
});
