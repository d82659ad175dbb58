/*
 * Exports a whole workspace or a single item, and imports a package in two calls: one lets a file
 * be chosen, the next installs it by its digest. The handlers split the input by destructuring, so
 * the sharing module gets the reference to the work apart from the details that describe it.
 */
import { z } from 'zod';
import {
  choosePluginFile,
  exportEntity,
  exportWorkspace,
  importChosenPlugin,
  previewEntity,
  SEED_TYPES,
} from '#main/sharing/index.ts';
import { inWorkspace, router } from './procedure.ts';

/**
 * In `previewEntity` whatever is left after `excludeCustomTools` becomes the seed, so a field
 * added to this input is passed on there too, whereas `exportEntity` names its three fields.
 */
const ofItem = inWorkspace.input(z.object({ type: z.enum(SEED_TYPES), id: z.string() }));

const text = z.string().optional();
const version = z.string().max(100).optional();

/** Work that moves between workspaces and installations as files. */
export const pluginsRouter = router({
  exportPackage: inWorkspace
    .input(z.object({ displayName: text, name: text, version, description: text, author: text }))
    .mutation(({ input: { workspaceId, ...details } }) => exportWorkspace(workspaceId, details)),

  previewEntity: ofItem
    .input(z.object({ excludeCustomTools: z.boolean().optional() }))
    .query(({ input: { excludeCustomTools, ...seed } }) => previewEntity(seed, { excludeCustomTools })),

  exportEntity: ofItem
    .input(z.object({ version, description: text, category: text }))
    .mutation(({ input: { workspaceId, type, id, ...details } }) =>
      exportEntity({ workspaceId, type, id }, details),
    ),

  /** Asks the owner for a file and installs nothing; `importPackage` takes the digest that it answers. */
  choosePackage: inWorkspace.mutation(({ input }) => choosePluginFile(input.workspaceId)),

  importPackage: inWorkspace
    .input(z.object({ digest: z.string(), enableCustomTools: z.boolean().optional() }))
    .mutation(({ input: { workspaceId, ...choice } }) => importChosenPlugin(workspaceId, choice)),
});
