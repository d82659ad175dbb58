/*
 * Opens the packs module to the window: listing, installing, setup inputs, keys, readiness and the
 * schedule. Nearly all procedures name a pack within a workspace, and the workspace falls back to
 * the default one. Setup comes after the install, and a schedule can be switched on only once the
 * inputs it needs are saved; the functions called here enforce that order, not this router.
 */
import { z } from 'zod';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import {
  computePackReadiness,
  describePack,
  findPackScheduledPlaybook,
  installSolutionPack,
  listPacks,
  readPackSetupInputs,
  savePackKey,
  saveSetupInput,
  setPackSchedule,
  setupInputsOfPlaybook,
  verifyRequirement,
} from '#main/packs/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { router, procedure } from './procedure.ts';

const workspace = z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID) });
/**
 * Mind the order of arguments in the handlers: some functions take the pack id first, others the
 * workspace id. Both are strings, so the type checker does not notice a swap.
 */
const ofPack = procedure.input(workspace.extend({ packId: z.string() }));

/** Ready-made programs: how the owner adds them, sets them up and schedules them. */
export const solutionPacksRouter = router({
  list: procedure.input(workspace.prefault({})).query(({ input }) => listPacks(input.workspaceId)),
  getById: ofPack.query(({ input }) => describePack(input.packId, input.workspaceId)),
  install: ofPack.input(z.object({ skipBundle: z.boolean().optional() })).mutation(async ({ input }) => {
    // Awaited first, so the conversion is loaded by the time the install begins; if loading fails,
    // nothing gets installed.
    await preloadMarkdownConversion();
    // The whole input goes along as the third argument, which is how `skipBundle` gets there.
    return installSolutionPack(input.packId, input.workspaceId, input);
  }),

  readiness: ofPack.query(({ input }) => computePackReadiness(input.packId, input.workspaceId)),
  verifyRequirement: ofPack
    .input(z.object({ requirementId: z.string() }))
    .mutation(({ input }) => verifyRequirement(input.packId, input.requirementId, input.workspaceId)),

  packSchedule: ofPack.query(({ input }) => findPackScheduledPlaybook(input.workspaceId, input.packId)),
  enablePackSchedule: ofPack.mutation(({ input }) => setPackSchedule(input.workspaceId, input.packId, true)),
  setupInputs: ofPack.query(({ input }) => readPackSetupInputs(input.workspaceId, input.packId)),
  setupInputsOfPlaybook: procedure
    .input(workspace.extend({ playbookId: z.string() }))
    .query(({ input }) => setupInputsOfPlaybook(input.workspaceId, input.playbookId)),
  savePackKey: ofPack
    .input(z.object({ key: z.string().trim().min(1) }))
    .mutation(({ input }) => savePackKey(input.workspaceId, input.packId, input.key)),
  saveSetupInput: ofPack
    .input(z.object({ inputName: z.string(), value: z.string(), runFirst: z.boolean().optional() }))
    .mutation(({ input }) => saveSetupInput(input)),
});
