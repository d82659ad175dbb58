import { z } from 'zod';
import { DEFAULT_WORKSPACE_ID } from '../workspace.ts';

const SettingsSchema = z.record(z.string(), z.unknown());
const CredentialsSchema = z.record(z.string(), z.string().min(1));

/** One data source that a playbook hands to a service which reads several. Its keys stand in the vault. */
export const PlaybookSourceSchema = z.object({
  id: z.string(),
  playbookId: z.string(),
  workspaceId: z.string(),
  /** The integration that reads the source. */
  mcpId: z.string(),
  /** The source, by the name that this service has for it. */
  sourceTypeId: z.string(),
  label: z.string(),
  recipeId: z.string().nullable(),
  configJson: SettingsSchema.nullable(),
  enabled: z.boolean().default(true),
  lastSuccess: z.string().nullable(),
  lastError: z.string().nullable(),
  lastResultCount: z.number().int().min(0).nullable(),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type PlaybookSource = z.infer<typeof PlaybookSourceSchema>;

export const PlaybookSourceCreateSchema = z.object({
  playbookId: z.string(),
  workspaceId: z.string().default(DEFAULT_WORKSPACE_ID),
  mcpId: z.string().min(1),
  sourceTypeId: z.string().min(1),
  label: z.string().trim().min(1, 'Name is required'),
  recipeId: z.string().nullish(),
  configJson: SettingsSchema.nullish(),
  enabled: z.boolean().default(true),
  /** By the field's key. */
  credentials: CredentialsSchema.default({}),
});
export type PlaybookSourceCreate = z.infer<typeof PlaybookSourceCreateSchema>;

export const PlaybookSourceUpdateSchema = z.object({
  id: z.string(),
  label: z.string().trim().min(1, 'Name is required').optional(),
  enabled: z.boolean().optional(),
  /** Null clears it. */
  configJson: SettingsSchema.nullable().optional(),
  /** Fields that are not given stay. */
  credentials: CredentialsSchema.optional(),
});
export type PlaybookSourceUpdate = z.infer<typeof PlaybookSourceUpdateSchema>;
