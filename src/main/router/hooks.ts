import { z } from 'zod';
import {
  createHook,
  deleteHook,
  listHooks,
  settleMissed,
  updateHook,
  webhookAccess,
} from '#main/engine/index.ts';
import { HookCreateSchema, HookUpdateSchema } from '#shared/schemas/hook.ts';
import { inWorkspace, procedure, router } from './procedure.ts';

const byId = procedure.input(z.object({ id: z.string() }));

/** What starts work by itself: schedules, events and webhooks. */
export const hooksRouter = router({
  list: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => listHooks(input.workspaceId)),
  create: procedure.input(HookCreateSchema).mutation(({ input }) => createHook(input)),
  update: procedure.input(HookUpdateSchema).mutation(({ input }) => updateHook(input)),
  delete: byId.mutation(({ input }) => {
    deleteHook(input.id);
    return { success: true };
  }),
  settleMissed: inWorkspace
    .input(z.object({ until: z.string(), run: z.boolean() }))
    .mutation(({ input }) => settleMissed(input)),
  /** The address and the secret that the owner gives to the program that calls. */
  webhookAccess: byId.query(({ input }) => webhookAccess(input.id)),
});
