import { z } from 'zod';
import {
  deleteAppSetting,
  deleteSetting,
  getAppSetting,
  setAppSetting,
  upsertSetting,
} from '#main/db/index.ts';
import { getUserProfile, upsertUserProfile } from '#main/knowledge/index.ts';
import { UserProfileUpsertSchema } from '#shared/schemas/userProfile.ts';
import { procedure, router } from './procedure.ts';
import { PAGE_TOUR_IDS, pageTourSettingKey, type PageTourId } from '#shared/pageTours.ts';

/** The owner's first steps. */
export const onboardingRouter = router({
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
  resetSetupCards: procedure
    .input(z.object({ workspaceId: z.string() }))
    .mutation(({ input }) => deleteSetting(input.workspaceId, 'onboarding.setupState')),
  resetOnboarding: procedure
    .input(z.object({ workspaceId: z.string() }))
    .mutation(({ input }) => upsertSetting(input.workspaceId, 'onboardingComplete', 'false')),
  markPageTourSeen: procedure.input(z.object({ tourId: z.enum(PAGE_TOUR_IDS) })).mutation(({ input }) => {
    setAppSetting(pageTourSettingKey(input.tourId), 'true');
    return { success: true };
  }),
});
