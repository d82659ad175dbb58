/*
 * Lets a workspace see, take over and offer items shared within an organization. Adding and
 * sharing each have a preview query that takes the same reference as the mutation, and `add` can
 * also carry the `expectedSharedAt` of the item.
 */
import { z } from 'zod';
import {
  addItem,
  organizationStatus,
  previewAdd,
  previewShare,
  removeItem,
  shareItem,
} from '#main/sharing/index.ts';
import { KINDS } from '#shared/organizationItems.ts';
import { inWorkspace, router, procedure } from './procedure.ts';

const kind = z.enum(KINDS);
// It becomes a step of a path, where dots alone would mean another.
const SharedIdSchema = z.object({ sharedId: z.string().regex(/[^.]/) });

/**
 * The pattern asks for at least one character that is not a dot: 'a.b' passes, while '..' and an
 * empty id are refused.
 */
const ofShared = inWorkspace.input(SharedIdSchema);
/**
 * Unlike the shared references, an own item may come without a workspace.
 */
const ofOwn = procedure.input(z.object({ kind, id: z.string(), workspaceId: z.string().optional() }));

/** What the members of the owner's organization share with each other. */
export const orgSharedDocsRouter = router({
  status: inWorkspace
    .input(z.object({ kinds: z.array(kind).optional() }))
    .query(({ input }) => organizationStatus(input.workspaceId, input.kinds)),
  previewAdd: ofShared.query(({ input }) => previewAdd(input.workspaceId, input.sharedId)),
  add: ofShared
    .input(z.object({ expectedSharedAt: z.string().optional() }))
    .mutation(({ input }) => addItem(input.workspaceId, input.sharedId, input.expectedSharedAt)),
  previewShare: ofOwn.query(({ input }) => previewShare(input)),
  share: ofOwn.mutation(({ input }) => shareItem(input)),
  remove: procedure.input(SharedIdSchema).mutation(({ input }) => removeItem(input.sharedId)),
});
