import { AGENT_BUILDER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { AgentConfigPayload } from '../output/outputAgent.ts';
import { defineTool } from '../registry/defineTool.ts';

/** The window paints the preview from the arguments of the call, so there is nothing to do here. */
export const draftAgentConfig = defineTool({
  name: 'draft_agent_config',
  description:
    'Show the agent that you are designing in the preview beside the chat, as soon as any field is settled and whenever the design moves. Pass only what you know now: each call adds to the draft. It creates nothing: the agent is created by output({ kind: "agent_config", payload }).',
  input: AgentConfigPayload.partial(),
  sideEffects: 'none',
  complianceLevel: 'complete',
  userOnlyInputs: [],
  allowedAgentPrefixes: [AGENT_BUILDER_ID_PREFIX],
  run: () => ({ success: true }),
});
