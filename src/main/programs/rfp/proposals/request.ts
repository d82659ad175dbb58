import { z } from 'zod';
import { ChannelKnowledgeSnapshotSchema } from '#main/knowledge/index.ts';

const id = z.string().trim().min(1).max(300);

export const MAX_COMPANY_MATERIAL_CHARS = 60_000;
export const MAX_TEMPLATE_CHARS = 30_000;
export const MAX_REQUEST_REQUIREMENTS = 200;

/** All that one proposal may be made of. Nothing else of the workspace reaches its models. */
export const ProposalRequestSchema = z.strictObject({
  requestId: id,
  workspaceId: id,
  agentId: id,
  opportunityId: id,
  origin: z.discriminatedUnion('kind', [
    z.strictObject({ kind: z.literal('room'), roomId: id, requestId: id }),
    z.strictObject({ kind: z.literal('email') }),
  ]),
  instruction: z.string().trim().min(1).max(20_000),
  solicitation: z.strictObject({
    title: z.string().trim().min(1),
    url: z.string().nullable(),
    inlineText: z.string().max(500_000).nullable(),
  }),
  requirements: z
    .array(z.object({ id: id.optional(), text: z.string().trim().min(1), mandatory: z.boolean() }))
    .max(MAX_REQUEST_REQUIREMENTS)
    .default([]),
  companyMaterial: z.string().max(MAX_COMPANY_MATERIAL_CHARS).default(''),
  template: z.string().max(MAX_TEMPLATE_CHARS).default(''),
  knowledgeSnapshot: ChannelKnowledgeSnapshotSchema.optional(),
  limits: z.strictObject({ modelTimeoutMs: z.int().min(1).max(1_800_000).default(300_000) }).prefault({}),
});
export type ProposalRequest = z.infer<typeof ProposalRequestSchema>;
export type ProposalRequestInput = z.input<typeof ProposalRequestSchema>;

/** What somebody of the company states in their order counts as confirmed for that draft, in front of what is known. */
export const withOrder = (companyMaterial: string, order = ''): string =>
  [order && `Stated in the order for this draft:\n${order}`, companyMaterial]
    .filter(Boolean)
    .join('\n\n')
    .slice(0, MAX_COMPANY_MATERIAL_CHARS)
    .toWellFormed();
