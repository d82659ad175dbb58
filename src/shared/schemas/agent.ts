import { z } from 'zod';

const texts = z.array(z.string());

/**
 * What the owner sets of an agent. No field has a default here: an update parses with the same fields, and a
 * default would overwrite whatever the update left out.
 */
export const AgentSchema = z.object({
  id: z.string(),
  workspaceId: z.string(),
  name: z.string(),
  /** A domain, such as "Research & Synthesis". */
  role: z.string(),
  description: z.string(),
  status: z.enum(['active', 'inactive']),
  /** `research` reads more, from more sources, and reports how well they covered the question. */
  agentType: z.enum(['standard', 'research']),
  avatar: z.string(),
  permissions: texts,
  tools: texts,
  riskTolerance: z.enum(['low', 'medium', 'high']),
  writingStyle: z.string(),
  /** None: the workspace's default model. */
  preferredModel: z.string().nullish(),
  planApproval: z.enum(['auto', 'require_approval']),
  /** Standing instructions. */
  memory: texts,
  /** Ids of knowledge documents. */
  linkedGuidelines: texts,
  linkedContextFiles: texts,
  linkedMemoryItems: texts,
  /** `entity:`, `projection:` or `claim:`, and the id. */
  linkedKnowledgeIds: texts,
  linkedSkills: texts,
  outputLength: z.enum(['concise', 'standard', 'detailed']),
  citationPolicy: z.enum(['always', 'when_available', 'never']),
  restrictions: texts,
  /** In US dollars. */
  maxCostPerRun: z.number().nullish(),
  createdAt: z.string(),
  createdBySessionId: z.string().nullish(),
  createdByRunId: z.string().nullish(),
});
export type AgentRecord = z.infer<typeof AgentSchema>;

/** What is left out gets the store's default. */
export const AgentCreateSchema = AgentSchema.omit({
  id: true,
  createdAt: true,
  createdBySessionId: true,
  createdByRunId: true,
}).partial({
  agentType: true,
  permissions: true,
  tools: true,
  riskTolerance: true,
  writingStyle: true,
  planApproval: true,
  memory: true,
  linkedGuidelines: true,
  linkedContextFiles: true,
  linkedMemoryItems: true,
  linkedKnowledgeIds: true,
  linkedSkills: true,
  outputLength: true,
  citationPolicy: true,
  restrictions: true,
});
export type AgentCreate = z.infer<typeof AgentCreateSchema>;

export const AgentUpdateSchema = AgentSchema.partial().required({ id: true });
export type AgentUpdate = z.infer<typeof AgentUpdateSchema>;
