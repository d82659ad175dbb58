import { z } from 'zod';

/** What the installation of a solution pack has made in a workspace. What it found there is the owner's. */
export const InstalledSolutionPackSchema = z.object({
  packId: z.string(),
  installedAt: z.string(),
  landingPlaybookId: z.string().nullable(),
  createdEntityIds: z.object({
    agentIds: z.array(z.string()),
    playbookIds: z.array(z.string()),
    guidelineIds: z.array(z.string()),
    connectionIds: z.array(z.string()),
    sourceIds: z.array(z.string()),
  }),
});
export type InstalledSolutionPack = z.infer<typeof InstalledSolutionPackSchema>;

/** The workspace setting `installedSolutionPacks`, by pack id. */
export const InstalledSolutionPacksMapSchema = z.record(z.string(), InstalledSolutionPackSchema);
export type InstalledSolutionPacksMap = z.infer<typeof InstalledSolutionPacksMapSchema>;
