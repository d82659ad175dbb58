import { AGENT_BUILDER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { PERMISSION_CATEGORIES } from '../permissions/permissionCategories.ts';
import {
  CITATION_POLICIES,
  OUTPUT_LENGTHS,
  PLAN_APPROVALS,
  RISK_TOLERANCES,
} from '../support/fieldValues.ts';

const text = (description: string) => ({ type: 'string', description });
const texts = (description: string) => ({ type: 'array', items: { type: 'string' }, description });
const oneOf = (values: readonly string[]) => ({ type: 'string', enum: values });

/** The window paints the preview from the arguments of the call, so there is nothing to do here. */
export const draftAgentConfig: ToolDefinition = {
  name: 'draft_agent_config',
  description: `Show the agent that you are designing in the preview beside the chat. Call it as soon as any field is settled, and again after each answer that changes the design. Pass only the fields that you know now: each call merges into the running draft. It creates nothing, so call it as often as the design moves.
It is not the final call: the agent is created by output({ kind: "agent_config", payload }).`,
  inputSchema: {
    type: 'object',
    properties: {
      name: text('Working persona name, fine to revise later'),
      role: text('Job-title-style descriptor'),
      description: text('One or two sentences on what the agent does'),
      writingStyle: text('Natural-language style directive'),
      riskTolerance: oneOf(RISK_TOLERANCES),
      tools: texts(
        'Tool ids settled on so far. Only tools that you have verified to exist in this workspace.',
      ),
      permissions: {
        type: 'array',
        items: oneOf(PERMISSION_CATEGORIES),
        description: 'Permission ids settled on so far',
      },
      memory: texts('Persistent memory directives'),
      planApproval: oneOf(PLAN_APPROVALS),
      preferredModel: text('A model id, when the owner expressed a preference'),
      outputLength: oneOf(OUTPUT_LENGTHS),
      citationPolicy: oneOf(CITATION_POLICIES),
      restrictions: texts('Content restrictions and guardrails'),
      linkedGuidelines: texts('Ids of guidelines to link'),
      linkedContextFiles: texts('Ids of context files to link'),
      linkedMemoryItems: texts('Ids of memory items to link'),
      linkedSkills: texts('Ids of skills to enable'),
    },
  },
  sideEffects: 'none',
  sideEffectClass: 'event',
  complianceLevel: 'complete',
  userOnlyInputs: [],
  allowedAgentPrefixes: [AGENT_BUILDER_ID_PREFIX],
  execute: async () => ({ success: true }),
};
