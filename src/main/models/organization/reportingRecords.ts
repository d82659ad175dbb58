import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { OrgArmPayloadSchema } from '#shared/schemas/orgArmPayload.ts';

/** What the owner agreed to; every change is audited. */
export const ARM_POLICY_KEY = 'orgArm.reportingPolicy';
export const CODING_POLICY_KEY = 'orgArm.codingAgentsPolicy';
/** Where reporting stands. */
export const ARM_STATE_KEY = 'orgArm.reportingState';
export const CODING_STATE_KEY = 'orgArm.codingAgentsState';

const TimeSchema = z.string().min(1);

const PolicySchema = z.strictObject({
  version: z.literal(1),
  enabled: z.boolean(),
  orgId: z.string().min(1),
  userId: z.string().min(1),
  installationId: z.uuid(),
  sourceId: z.string().min(1),
  consentAt: TimeSchema,
});
export type ReportingPolicy = z.infer<typeof PolicySchema>;

/** How a workspace introduces itself to the organization. */
export const armRegistrationSchema = z.strictObject({
  sourceId: z.string().regex(/^arm_[0-9a-f]{32}$/),
  installationId: z.uuid(),
  localWorkspaceId: z.string().min(1),
  workspaceName: z.string(),
  replaceSourceId: z.string().min(1).optional(),
});

const StateSchema = z.strictObject({
  version: z.literal(1),
  registration: armRegistrationSchema,
  registered: z.boolean(),
  revision: z.number().int().min(0),
  /** A report that still has to reach the organization. */
  pending: OrgArmPayloadSchema.nullable(),
  lastReceivedAt: TimeSchema.nullable(),
  lastReportAsOf: TimeSchema.nullable(),
  /** In milliseconds since the epoch; 0 for none. */
  retryNotBefore: z.number(),
  failures: z.number().int().min(0),
  paused: z.string().nullable(),
  disconnectPending: z.boolean(),
  jitterMs: z.number().int().min(0),
});
export type ReportingState = z.infer<typeof StateSchema>;

const CodingPolicySchema = z.strictObject({
  version: z.literal(1),
  enabled: z.boolean(),
  orgId: z.string().min(1),
  userId: z.string().min(1),
  installationId: z.uuid(),
  allowedOwners: z.array(z.string()),
  consentAt: TimeSchema,
  changedAt: TimeSchema,
});
export type CodingPolicy = z.infer<typeof CodingPolicySchema>;

const CodingStateSchema = z.strictObject({
  lastReadAt: TimeSchema,
  lastError: z.enum(['cancelled', 'timed_out', 'read_failed']).nullable(),
  sessions: z.number(),
  excludedSessions: z.number(),
  unpricedTokens: z.number(),
  filesUnrecognized: z.number(),
  windowStart: z.string().nullable(),
});
export type CodingState = z.infer<typeof CodingStateSchema>;

/** What was saved of reporting can't be read: the owner has to connect it anew. */
export class SavedReportingError extends Error {
  override readonly name = 'SavedReportingError';

  constructor(what: 'consent' | 'state', cause: unknown) {
    super(`Saved reporting ${what} is invalid. Reconnect reporting to recover.`, { cause });
  }
}

/** Values of one kind in the settings of workspaces. Reading a damaged one fails. */
function record<Value>(key: string, schema: z.ZodType<Value>, what: 'consent' | 'state') {
  return {
    read(workspaceId: string): Value | null {
      const text = getSetting(workspaceId, key);
      if (text === null) return null;
      try {
        return schema.parse(JSON.parse(text));
      } catch (cause) {
        throw new SavedReportingError(what, cause);
      }
    },
    write: (workspaceId: string, value: Value): void =>
      upsertSetting(workspaceId, key, JSON.stringify(schema.parse(value))),
  };
}

export const reportingPolicy = record(ARM_POLICY_KEY, PolicySchema, 'consent');
export const reportingState = record(ARM_STATE_KEY, StateSchema, 'state');
export const codingPolicy = record(CODING_POLICY_KEY, CodingPolicySchema, 'consent');
export const codingState = record(CODING_STATE_KEY, CodingStateSchema, 'state');

/** It serves callers that treat damaged values as missing. */
export function unlessDamaged<Value>(read: () => Value | null): Value | null {
  try {
    return read();
  } catch (error) {
    if (error instanceof SavedReportingError) return null;
    throw error;
  }
}
