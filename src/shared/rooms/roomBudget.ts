import { z } from 'zod';

export const MIN_ROOM_BUDGET_CREDITS = 0.01;
export const MAX_ROOM_BUDGET_CREDITS = 1_000_000;

/** A room's month, in credits. The limit and what remains are null when there is no limit. */
export const programRoomBudgetSchema = z.object({
  roomId: z.string(),
  programId: z.string(),
  monthlyLimitCredits: z.number().nullable(),
  spentCredits: z.number(),
  /** Held for model calls that are under way, or whose cost never became known. */
  reservedCredits: z.number(),
  remainingCredits: z.number().nullable(),
  periodStart: z.string(),
  updatedAt: z.string(),
});
export type ProgramRoomBudget = z.infer<typeof programRoomBudgetSchema>;
