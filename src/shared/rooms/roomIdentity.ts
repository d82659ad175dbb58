import { z } from 'zod';

/** Ties a program of a workspace to one chat and the agent of that chat. Its id is the room's id. */
export const programRoomIdentitySchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  programId: z.string(),
  sessionId: z.string(),
  executorAgentId: z.string(),
  provenance: z.enum(['created', 'legacy_adopted']),
  createdAt: z.string(),
});
export type ProgramRoomIdentity = z.infer<typeof programRoomIdentitySchema>;
