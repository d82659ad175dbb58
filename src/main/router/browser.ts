/*
 * Gives a page its hold on the browser that agents work in: it follows state, frames and pointer
 * as subscriptions, and sends input, control changes and hand-off answers back as mutations. Live
 * calls are addressed by `connectionId` and go to the shared `browserSession`; recipes are
 * addressed by `playbookId`, downloads by program and path.
 */
import { z } from 'zod';
import {
  addBrowserDownloadToRoom,
  browserSession,
  followBrowserFrames,
  followBrowserPointer,
  followBrowserStates,
  forgetBrowserRecipe,
  listBrowserRecipes,
  readBrowserScreenshot,
} from '#main/browser/index.ts';
import { inputEventSchema } from '#shared/browser/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { router, procedure } from './procedure.ts';

/**
 * Kept apart from `ofBrowser` because `state` takes the same shape as an optional input. An empty
 * id is refused, so it can't pass for "no connection".
 */
const connectionInput = z.object({ connectionId: z.string().min(1) });
const ofBrowser = procedure.input(connectionInput);
const ofPlaybook = procedure.input(z.object({ playbookId: z.string().min(1) }));

/**
 * The subscriptions hand their `signal` on, which is how the follower learns that the page has
 * stopped listening.
 */
export const browserRouter = router({
  /** Without a connection, the one that the live view should show. */
  state: procedure
    .input(connectionInput.optional())
    .query(({ input }) =>
      input ? browserSession.getState(input.connectionId) : browserSession.shownState(),
    ),
  onState: procedure.subscription(({ signal }) => followBrowserStates(signal)),
  onFrame: ofBrowser.subscription(({ input, signal }) => followBrowserFrames(input.connectionId, signal)),
  onPointer: ofBrowser.subscription(({ input, signal }) => followBrowserPointer(input.connectionId, signal)),

  setLiveView: ofBrowser
    .input(z.object({ open: z.boolean(), expanded: z.boolean().optional() }))
    .mutation(({ input: { connectionId, ...view } }) => browserSession.setLiveView(connectionId, view)),
  setControl: ofBrowser.input(z.object({ control: z.boolean() })).mutation(({ input }) => {
    // One boolean serves both directions: true takes control, false gives it back.
    if (input.control) browserSession.takeControl(input.connectionId);
    else browserSession.releaseControl(input.connectionId);
    // Read after the change, so the caller gets the state that results and needn't ask again.
    return browserSession.getState(input.connectionId);
  }),
  answerHandOff: ofBrowser
    .input(z.object({ outcome: z.enum(['continued', 'skipped']) }))
    .mutation(({ input }) => {
      // Has to come before the state is read, or the answer would still describe the open
      // hand-off.
      browserSession.finishHandOff(input.connectionId, input.outcome);
      return browserSession.getState(input.connectionId);
    }),
  input: ofBrowser
    .input(z.object({ event: inputEventSchema }))
    .mutation(({ input }) => browserSession.sendInput(input.connectionId, input.event)),

  readScreenshot: procedure
    .input(z.object({ path: z.string() }))
    .query(({ input }) => readBrowserScreenshot(input.path)),
  addDownloadToRoom: procedure
    .input(
      z.object({
        programId: z.string().min(1),
        path: z.string(),
        workspaceId: z.string().default(DEFAULT_WORKSPACE_ID),
      }),
    )
    .mutation(async ({ input: { programId, path, workspaceId } }) => ({
      artifactId: await addBrowserDownloadToRoom(programId, path, workspaceId),
    })),

  recipes: router({
    forWorkflow: ofPlaybook.query(({ input }) => listBrowserRecipes(input.playbookId)),
    forget: ofPlaybook.mutation(({ input }) => forgetBrowserRecipe(input.playbookId)),
  }),
});
