/*
 * Serves the first steps in a workspace: a kit is proposed, its approved form is committed to the
 * workspace, and status, checklist, profile and page tours are read or reset alongside. `propose`
 * works without a workspace; one is named at `commit`. Progress is stored in two scopes: page
 * tours are app settings shared by all workspaces, while the setup state belongs to one workspace.
 */
import { z } from 'zod';
import {
  deleteAppSetting,
  deleteSetting,
  getAppSetting,
  setAppSetting,
  upsertSetting,
} from '#main/db/index.ts';
import { getUserProfile, upsertUserProfile } from '#main/knowledge/index.ts';
import {
  commitKit,
  followConciergeProgress,
  getHomeGreeting,
  getOnboardingCompletionStatus,
  getOnboardingStatus,
  proposeKit,
} from '#main/onboarding/index.ts';
import { ApprovedProposalSchema, ConciergeInputSchema } from '#shared/onboarding/index.ts';
import { UserProfileUpsertSchema } from '#shared/schemas/userProfile.ts';
import { inWorkspace, procedure, router } from './procedure.ts';
import { PAGE_TOUR_IDS, pageTourSettingKey, type PageTourId } from '#shared/pageTours.ts';

/**
 * The same `correlationId` must go to `propose` and to `onConciergeProgress`, since it is what
 * ties the progress stream to the request.
 */
const ofRequest = procedure.input(z.object({ correlationId: z.string() }));

/** The owner's first steps. */
export const onboardingRouter = router({
  getStatus: inWorkspace.query(({ input }) => getOnboardingStatus(input.workspaceId)),
  getChecklist: inWorkspace.query(({ input }) => getOnboardingCompletionStatus(input.workspaceId)),
  getHomeGreeting: procedure.query(() => getHomeGreeting()),
  propose: ofRequest
    .input(ConciergeInputSchema)
    .mutation(async ({ input }) => ({ proposal: await proposeKit(input, input.correlationId) })),
  onConciergeProgress: ofRequest.subscription(({ input, signal }) =>
    followConciergeProgress(input.correlationId, signal),
  ),
  commit: inWorkspace
    .input(z.object({ proposal: ApprovedProposalSchema, isFirstLaunch: z.boolean().optional() }))
    .mutation(({ input }) => commitKit(input.workspaceId, input.proposal, input.isFirstLaunch)),
  profile: router({
    get: procedure
      .input(z.object({ workspaceId: z.string() }))
      .query(({ input }) => getUserProfile(input.workspaceId)),
    upsert: procedure.input(UserProfileUpsertSchema).mutation(({ input }) => upsertUserProfile(input)),
  }),
  getPageTourStatus: procedure.query(
    () =>
      Object.fromEntries(
        PAGE_TOUR_IDS.map((id) => [id, getAppSetting(pageTourSettingKey(id)) !== null]),
      ) as Record<PageTourId, boolean>,
  ),
  resetTour: procedure.mutation(() =>
    PAGE_TOUR_IDS.forEach((id) => deleteAppSetting(pageTourSettingKey(id))),
  ),
  resetSetupCards: procedure.input(z.object({ workspaceId: z.string() })).mutation(({ input }) => {
    // Both rows are removed, so a later read finds no value. `resetOnboarding` differs: it keeps a
    // row for 'onboardingComplete' and stores 'false' in it.
    for (const key of ['onboarding.setupState', 'onboardingComplete']) deleteSetting(input.workspaceId, key);
  }),
  resetOnboarding: procedure
    .input(z.object({ workspaceId: z.string() }))
    .mutation(({ input }) => upsertSetting(input.workspaceId, 'onboardingComplete', 'false')),
  markPageTourSeen: procedure.input(z.object({ tourId: z.enum(PAGE_TOUR_IDS) })).mutation(({ input }) => {
    // The presence of the row is what counts: `getPageTourStatus` compares with null and ignores
    // the text, so even a stored 'false' would read as seen. That is why `resetTour` has to delete
    // the rows.
    setAppSetting(pageTourSettingKey(input.tourId), 'true');
    return { success: true };
  }),
});
