import { z } from 'zod';
import { application } from '#main/contracts/application.ts';
import { markDataNoticeRead, unreadDataNotices } from '#main/db/index.ts';
import { procedure, router } from './procedure.ts';

export const applicationRouter = router({
  dataNotices: procedure.query(() => unreadDataNotices()),
  markDataNoticeRead: procedure
    .input(z.object({ id: z.string() }))
    .mutation(({ input }) => markDataNoticeRead(input.id)),
  quit: procedure
    .input(z.object({ confirmed: z.boolean() }))
    .mutation(({ input }) => application.quit(input)),
});
