import { z } from 'zod';

/** A field that is left out keeps its value. Null clears a text, and keeps a list. */
export const UserProfileUpsertSchema = z.object({
  workspaceId: z.string(),
  role: z.string().nullish(),
  company: z.string().nullish(),
  priorities: z.array(z.string()).nullish(),
  profileText: z.string().nullish(),
  connectedSources: z.record(z.string(), z.boolean()).nullish(),
});
export type UserProfileUpsert = z.infer<typeof UserProfileUpsertSchema>;
