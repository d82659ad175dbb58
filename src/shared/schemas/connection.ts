import { z } from 'zod';
import { ConnectionConfigSchema } from './connectionConfig.ts';

const texts = z.array(z.string()).nullish();
const text = z.string().nullish();

/** A connection as the window gets it, without what only the main process needs to know. */
export const ConnectionSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  name: z.string(),
  /** The label of its kind, such as the name of a catalog entry. */
  type: z.string(),
  status: z
    .enum(['connected', 'disconnected', 'error', 'connecting', 'needs_reauth'])
    .default('disconnected'),
  description: z.string().default(''),
  config: ConnectionConfigSchema,
  toolCount: z.number().default(0),
  disabledTools: texts,
  autoApprovalTools: texts,
  /** Absent, never null, for a connection that was not used yet. */
  lastUsed: z.string().optional(),
  createdAt: z.string(),
  trust: z.unknown().optional(),
  publisher: text,
  permissions: z.unknown().optional(),
  provenance: z.unknown().optional(),
  categories: texts,
  icon: text,
  activationMode: z.unknown().optional(),
  grantedPermissions: z.unknown().optional(),
  installedVersion: text,
  pinnedVersion: text,
  lastVersionCheck: text,
  /** 1 or 0, as is `dryRun`. */
  revoked: z.number().default(0),
  dryRun: z.number().default(0),
  oauthScopes: texts,
  lastErrorCode: text,
  lastErrorMessage: text,
  lastErrorAt: text,
  auditStatus: text,
  auditResult: z.unknown().optional(),
  packageDigest: text,
  latestVersion: text,
  latestDigest: text,
  npmPackage: text,
  createdBySessionId: text,
  createdByRunId: text,
});
export type Connection = z.infer<typeof ConnectionSchema>;
