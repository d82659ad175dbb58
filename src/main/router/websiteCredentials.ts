/*
 * Checks names, fields and values before they reach the credential store, and reports a clash of
 * names as a conflict. Listing usage reads the playbook texts of the default workspace and looks
 * for credentials in them. Saving and deleting answer with a bare success, so failures have to
 * arrive as exceptions.
 */
import { z } from 'zod';
import {
  CredentialNameTakenError,
  credentialUsage,
  deleteNamedCredential,
  listWebsiteCredentials,
  MIN_SECRET_LENGTH,
  saveWebsiteCredential,
} from '#main/connections/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { playbookTexts } from '#main/runtime/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure, router } from './procedure.ts';

/**
 * The anchors make the pattern cover the whole name. A colon is not allowed, so names such as
 * mcp:foo can be neither saved nor deleted through this router.
 */
const NameSchema = z
  .string()
  .regex(/^[A-Za-z0-9._-]{1,128}$/, 'Name may only contain letters, numbers, dots, hyphens, and underscores');
const FieldSchema = z
  .string()
  .regex(/^[A-Za-z0-9._-]{1,64}$/, 'Field may only contain letters, numbers, dots, hyphens, and underscores');
const ValueSchema = z
  .string()
  .min(MIN_SECRET_LENGTH, `Credential value must be at least ${MIN_SECRET_LENGTH} characters`);

/** The owner's own credentials of the default workspace. Values go in and never come out. */
export const websiteCredentialsRouter = router({
  list: procedure.query(() => listWebsiteCredentials()),
  /** The playbooks that each credential is used by. */
  listUsage: procedure.query(() => credentialUsage(playbookTexts(DEFAULT_WORKSPACE_ID))),

  upsert: procedure
    .input(z.object({ name: NameSchema, field: FieldSchema, value: ValueSchema }))
    .mutation(({ input }) => {
      try {
        saveWebsiteCredential(input);
      } catch (error) {
        // Just the clash of names is translated for the caller; other errors go on unchanged, so
        // that they are not taken for a conflict.
        if (!(error instanceof CredentialNameTakenError)) throw error;
        throw new ServiceError('CONFLICT', error.message, { cause: error });
      }
      return { success: true };
    }),

  delete: procedure.input(z.object({ name: NameSchema })).mutation(({ input }) => {
    deleteNamedCredential(DEFAULT_WORKSPACE_ID, input.name);
    return { success: true };
  }),
});
