/*
 * Registers HTML up to a size limit for preview and releases it again by token, so a caller that
 * registers a preview should release it once it is done.
 */
import { z } from 'zod';
import { MAX_PREVIEW_CHARS, registerPreview, releasePreview } from '#main/documents/index.ts';
import { procedure, router } from './procedure.ts';

/** Addresses under which a frame can show HTML. */
export const previewsRouter = router({
  register: procedure
    .input(z.object({ html: z.string().max(MAX_PREVIEW_CHARS) }))
    .mutation(({ input }) => registerPreview(input.html)),
  release: procedure.input(z.object({ token: z.string().max(200) })).mutation(({ input }) => {
    releasePreview(input.token);
    return { ok: true };
  }),
});
