import type { ToolContract } from '#shared/schemas/toolContract.ts';

export type JsonSchema = Record<string, unknown>;

export interface ToolAnnotations {
  readOnlyHint?: boolean;
  destructiveHint?: boolean;
}

/** One tool that a connection's server offers, in the form that agents, planners and checks use. */
export interface CachedTool {
  /** Qualified: `mcp_<connection id>_<the server's own name>`. */
  name: string;
  description: string;
  inputSchema: JsonSchema;
  outputSchema?: JsonSchema;
  inferredOutputSchema?: { fields: { name: string; type?: string }[]; descriptionHash: string };
  annotations?: ToolAnnotations;
  contract: ToolContract;
}
