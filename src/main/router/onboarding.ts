import { z } from 'zod';
import { getAppSetting, setAppSetting } from '#main/db/index.ts';
import { procedure, router } from './procedure.ts';
import { PAGE_TOUR_IDS, pageTourSettingKey, type PageTourId } from '#shared/pageTours.ts';

/** The owner's first steps. */
export const onboardingRouter = router({
  getPageTourStatus: procedure.query(
    () =>
      Object.fromEntries(
        PAGE_TOUR_IDS.map((id) => [id, getAppSetting(pageTourSettingKey(id)) !== null]),
      ) as Record<PageTourId, boolean>,
  ),
  markPageTourSeen: procedure.input(z.object({ tourId: z.enum(PAGE_TOUR_IDS) })).mutation(({ input }) => {
    setAppSetting(pageTourSettingKey(input.tourId), 'true');
    return { success: true };
  }),
});
