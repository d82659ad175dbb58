/** The RFP e-mail pilot's settings and what its rows hold. */
import { z } from 'zod';
import { emailAddressSchema } from '../emailAddresses.ts';

export const DEFAULT_COORDINATOR_NAME = 'Tamsin';
export const DEFAULT_COORDINATOR_TITLE = 'RFP Coordinator';
export const MAX_COLLEAGUES = 10;
const MATERIAL_MAX_CHARS = 50_000;

const address = z.string().trim().toLowerCase().pipe(emailAddressSchema);

/** Names go into mail headers. */
const oneLine = (max: number) =>
  z
    .string()
    .trim()
    .max(max)
    .default('')
    .transform((text) => text.replace(/[\s\p{Cc}]+/gu, ' '));

function isTimeZone(timeZone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en-US', { timeZone }));
  } catch {
    return false;
  }
}

export const pilotConfigSchema = z.object({
  workspaceId: z.string().min(1),
  agentId: z.string().min(1),
  connectionId: z.string().min(1),
  /** The connected account or one of its "Send mail as" addresses. */
  sender: address,
  recipient: address,
  recipientName: oneLine(40),
  coordinatorName: oneLine(40).transform((name) => name || DEFAULT_COORDINATOR_NAME),
  coordinatorTitle: oneLine(60).transform((title) => title || DEFAULT_COORDINATOR_TITLE),
  timezone: z.string().refine(isTimeZone, 'Choose a time zone, such as America/Chicago'),
  dailyHour: z.int().min(0).max(23).default(8),
  digestCadence: z.enum(['weekly', 'daily']).default('weekly'),
  /** 0 is Sunday. */
  summaryDay: z.int().min(0).max(6).default(1),
  minimumFit: z.number().min(0).max(100).default(60),
  companyMaterial: z.string().max(MATERIAL_MAX_CHARS).default(''),
  template: z.string().max(MATERIAL_MAX_CHARS).default(''),
});
export type PilotConfig = z.infer<typeof pilotConfigSchema>;
export type PilotConfigInput = z.input<typeof pilotConfigSchema>;

export const colleagueInput = z.object({
  address: z.string().trim().toLowerCase().max(320),
  name: oneLine(80),
});

/** An opportunity as a conversation was told of it. */
export interface OpportunitySnapshot {
  id: string;
  /** "RFP-n", within its conversation. */
  ref: string;
  title: string;
  url?: string | null;
  /** Where it was found; only without `url`. */
  listingUrl?: string;
  agency?: string | null;
  deadline?: string | null;
  deadlineSource?: 'notice' | 'listing';
  fit?: number | null;
  /** Why it is listed, one reason a line. */
  rationale?: string;
  requirements?: string[];
}

/** A mail that waits for the results of a search. */
export interface SearchOrigin {
  conversationId: string;
  /** The row of the mail that asked. */
  messageId: string;
  focus?: string;
}

/** The one search that a pilot has under way. */
export interface PilotScanState {
  groupId: string;
  errors: string[];
  startedAt: string;
  /** False when only a mail asked for it: then it ends without a digest. */
  daily: boolean;
  retry?: boolean;
  origins?: SearchOrigin[];
}

export interface MaterialReading {
  state: 'pending' | 'read' | 'unread';
  text: string | null;
  /** Why it is unread, as a clause that follows its name. */
  reason: string | null;
}

export interface MaterialAttachment extends MaterialReading {
  filename: string;
  /** Gmail's name for it, which with `occurrence` finds it in its message. */
  providerFilename: string;
  occurrence: number;
  mimeType: string;
  size: number;
}

export interface MaterialLink extends MaterialReading {
  url: string;
  label: string;
  from: 'words' | 'forwarded';
}

/** What a mail carries beside its writer's own words: a stranger's text, all of it. */
export interface PilotMaterials {
  links?: MaterialLink[];
  forwarded: string | null;
  attachments: MaterialAttachment[];
}

/** Who decided what was done with a received mail. */
export interface PilotDecision {
  by: 'coordinator' | 'preflight' | 'owner';
  decidedAt: string;
  reason: string;
  model?: string | null;
  promptVersion?: string;
  promptHash?: string;
  ownerOverride?: boolean;
  rejectedAction?: Record<string, unknown>;
  rejectionReason?: string;
  retryOf?: { taskId?: string; messageId?: string };
}
