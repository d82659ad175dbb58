import { z } from 'zod';
import {
  inboxAutoImages,
  inboxOriginalEmail,
  openInboxEmailLink,
  setInboxAutoImages,
  setInboxImageSender,
} from '#main/programs/inbox/index.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';
import { inboxProcedure, onRow } from './guard.ts';

/** A mail as it was sent, its images and its links. */
export const originalProcedures = {
  original: onRow
    .input(z.object({ images: z.boolean().default(false) }))
    .query(({ input: { workspaceId, rowId, images } }) => inboxOriginalEmail(workspaceId, rowId, { images })),

  imageSender: inboxProcedure
    .input(z.object({ address: z.string().trim().pipe(emailAddressSchema), always: z.boolean() }))
    .mutation(({ input }) => setInboxImageSender(input.workspaceId, input.address, input.always)),

  autoImages: inboxProcedure.query(({ input }) => inboxAutoImages(input.workspaceId)),

  setAutoImages: inboxProcedure
    .input(z.object({ on: z.boolean() }))
    .mutation(({ input }) => setInboxAutoImages(input.workspaceId, input.on)),

  openLink: inboxProcedure
    .input(z.object({ url: z.string() }))
    .mutation(({ input }) => openInboxEmailLink(input.url)),
};
