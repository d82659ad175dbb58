/*
 * Sets the shape and the size limits of what goes into the concierge, what it proposes and what
 * the owner approves. Input is checked by `ConciergeInputSchema`, a proposal by
 * `ConciergeProposalSchema`, and the approved part by a looser schema built from the same pieces,
 * so that most limits are written once. The progress events are plain types with no check at run
 * time.
 */
import { z } from 'zod';

export const CONCIERGE_PROPOSAL_LIMITS = { maxAgents: 1, maxPlaybooks: 1, maxContextFiles: 2 } as const;

const text = (max: number) => z.string().min(1).max(max);

const AgentSchema = z.object({
  name: text(80),
  role: text(120),
  description: text(500),
  tools: z.array(z.string()).max(8).default([]),
});
const PlaybookSchema = z.object({ name: text(80), description: text(500), instructions: text(4000) });
const ContextFileSchema = z.object({ title: text(120), content: text(8000), domain: text(60) });
/**
 * A missing list becomes empty, but a third file fails the parse and is not cut off. The type
 * parameter lets the approved proposal pass in its own variant of a file.
 */
const filesOf = <File extends z.ZodType>(file: File) =>
  z.array(file).max(CONCIERGE_PROPOSAL_LIMITS.maxContextFiles).default([]);

/**
 * `agent` and `playbook` must be present, with null for none, while the lists may be left out and
 * become empty.
 */
export const ConciergeProposalSchema = z.object({
  agent: AgentSchema.nullable(),
  playbook: PlaybookSchema.nullable(),
  contextFiles: filesOf(ContextFileSchema),
  reasoning: text(1000),
  requiredConnections: z.array(z.object({ integrationId: z.string(), name: z.string() })).default([]),
  suggestedPackIds: z.array(z.string()).default([]),
  profileText: z.string().max(8000).nullish(),
  inferred: z
    .object({
      company: z.string().max(200).nullish(),
      people: z.array(z.string().max(120)).max(10).nullish(),
      cadence: z.string().max(120).nullish(),
    })
    .nullish(),
});
export type ConciergeProposal = z.infer<typeof ConciergeProposalSchema>;

/** What the owner kept of a proposal, or what a role's preset brings. */
export const ApprovedProposalSchema = ConciergeProposalSchema.pick({
  requiredConnections: true,
  suggestedPackIds: true,
}).extend({
  agent: AgentSchema.nullish(),
  playbook: PlaybookSchema.nullish(),
  contextFiles: filesOf(ContextFileSchema.extend({ content: z.string().max(8000) })),
  guidelines: z.array(ContextFileSchema.omit({ domain: true })).default([]),
});
/**
 * The input type, not the parsed one: whoever builds an approval may leave out the fields that
 * have defaults, and they are filled in by the parse.
 */
export type ApprovedProposal = z.input<typeof ApprovedProposalSchema>;

/**
 * `missionIntent` is trimmed before its length is checked, so a mission of spaces alone is refused
 * with the message given here.
 */
export const ConciergeInputSchema = z.object({
  workspaceId: z.string(),
  contextInput: z.string().optional(),
  missionIntent: z.string().trim().min(1, 'Say what you want done first.'),
  role: z.string().optional(),
  priorities: z.array(z.string()).optional(),
  connectedSources: z.record(z.string(), z.boolean()).optional(),
});
export type ConciergeInput = z.infer<typeof ConciergeInputSchema>;

export type ConciergeProgress =
  | { type: 'fetching'; url: string }
  | { type: 'fetched'; url: string; ok: boolean; chars?: number; error?: string }
  | { type: 'phase'; phase: 'inbox' | 'thinking' | 'checking'; message: string };
