import { z } from 'zod';

/** Which program carries out an agent's work. An agent without one has the built-in runtime. */
export const agentRuntimeConfigSchema = z.strictObject({
  version: z.literal(1),
  backend: z.enum(['tavrin', 'claude-code', 'codex']),
  revision: z.int().min(0),
  credentialRef: z.string().optional(),
});
export type AgentRuntimeConfig = z.infer<typeof agentRuntimeConfigSchema>;
