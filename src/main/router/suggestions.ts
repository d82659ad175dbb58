/*
 * Serves the home payload of a workspace and passes clicks on suggestions to the home module.
 */
import { z } from 'zod';
import { getHomePayload, trackClick } from '#main/home/index.ts';
import { procedure, router } from './procedure.ts';

const click = z.object({
  suggestionId: z.string(),
  type: z.string(),
  workspaceId: z.string().optional(),
  text: z.string().optional(),
});

/** What an empty chat offers. */
export const suggestionsRouter = router({
  getHomepage: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => getHomePayload(input.workspaceId)),
  trackClick: procedure.input(click).mutation(({ input }) => {
    // The result is not looked at: success below says that the call did not throw, not that a
    // click was stored.
    trackClick(input.suggestionId, input.type, input.workspaceId, input.text);
    return { success: true };
  }),
});
