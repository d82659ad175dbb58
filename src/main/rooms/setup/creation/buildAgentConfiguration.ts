/*
 * Turns a described intent into an agent configuration by way of two model calls that depend on
 * each other. The first yields a profile, which steers both the search for relevant knowledge and
 * the second call, where the model picks tools, permissions and links. Those picks are then held
 * against the same offer that the prompt listed. If no model resolves and the caller allows it, a
 * fixed configuration is returned without any call.
 */
import { z } from 'zod';
import {
  buildRetrievalQuery,
  formatRelevantContext,
  retrieveRelevantContext,
} from '#main/knowledge/index.ts';
import { describeWorkspaceResources } from '#main/lib/index.ts';
import { callLLMAndParse, modelForDrafts, resolveModelForTask } from '#main/models/index.ts';
import {
  buildAgentPhase1Prompt,
  buildAgentPhase2Prompt,
  readAgentOffer,
  type AgentOffer,
} from './agentDesignPrompts.ts';

const AgentProfileSchema = z.object({
  name: z.string(),
  role: z.string(),
  description: z.string(),
  writingStyle: z.string(),
  riskTolerance: z.enum(['low', 'medium', 'high']),
});

/**
 * A list that the model leaves out is read as empty instead of failing the parse.
 */
const texts = z.array(z.string()).default([]);
const AgentCapabilitiesSchema = z.object({
  tools: texts,
  permissions: texts,
  memory: texts,
  planApproval: z.enum(['auto', 'require_approval']),
  preferredModel: z.string().nullable().default(null),
  linkedGuidelines: texts,
  linkedContextFiles: texts,
  linkedMemoryItems: texts,
  outputLength: z.enum(['concise', 'standard', 'detailed']),
  citationPolicy: z.enum(['always', 'when_available', 'never']),
  restrictions: texts,
});

type AgentProfile = z.infer<typeof AgentProfileSchema>;
type AgentCapabilities = z.infer<typeof AgentCapabilitiesSchema>;

export interface AgentConfiguration {
  profile: AgentProfile;
  capabilities: AgentCapabilities;
}

/**
 * Depends on nothing but the intent, whose whitespace is collapsed before it is cut to 800
 * characters: " Watch\n the inbox " becomes "Watch the inbox".
 */
export const fallbackAgentConfiguration = (intent: string): AgentConfiguration => ({
  profile: {
    name: 'Room Specialist',
    role: 'Room Operations',
    description: intent.replaceAll(/\s+/g, ' ').trim().slice(0, 800),
    writingStyle: 'concise, clear, business-friendly',
    riskTolerance: 'low',
  },
  capabilities: {
    tools: [],
    permissions: [],
    memory: [
      'Work within the room goal, accepted responsibilities, and guardrails.',
      'Stage external changes and communications for user approval.',
      'Keep findings tied to their source evidence.',
    ],
    planApproval: 'require_approval',
    preferredModel: null,
    linkedGuidelines: [],
    linkedContextFiles: [],
    linkedMemoryItems: [],
    outputLength: 'concise',
    citationPolicy: 'when_available',
    restrictions: ['Do not make external changes or send communications without approval.'],
  },
});

/** Designs an agent in two model calls: who it is, then what it may use. */
export async function buildAgentConfiguration(input: {
  workspaceId: string;
  intent: string;
  /** Without a model, take a fixed cautious configuration instead of failing. */
  allowFallback: boolean;
}): Promise<AgentConfiguration> {
  const { workspaceId, intent } = input;
  // The fallback covers only the lack of a model. An error from either call below still reaches
  // the caller, even with allowFallback set.
  if (input.allowFallback && resolveModelForTask('artifact_generate', { workspaceId }) === null)
    return fallbackAgentConfiguration(intent);
  const model = modelForDrafts(workspaceId);
  const options = { workspaceId, usageType: 'agent_generate' };

  const { data: profile } = await callLLMAndParse(
    model,
    buildAgentPhase1Prompt(),
    intent,
    AgentProfileSchema,
    options,
  );

  // The search query is built from the profile, not from the raw intent, so it has to wait for the
  // first call.
  const relevant = formatRelevantContext(
    await retrieveRelevantContext(buildRetrievalQuery(profile), workspaceId),
  );
  // Read once and used for both prompt and filter. A second read could differ from what the model
  // was shown.
  const offer = readAgentOffer(workspaceId);
  const prompt = buildAgentPhase2Prompt(describeWorkspaceResources(workspaceId), offer, relevant);
  // The model sees the profile here but not the intent, so whatever the first call left out is
  // lost to this one.
  const { data } = await callLLMAndParse(
    model,
    prompt,
    JSON.stringify(profile),
    AgentCapabilitiesSchema,
    options,
  );
  return { profile, capabilities: onlyOffered(data, offer) };
}

/** The model has read strangers' texts: an id of its own invention may name any tool, or another workspace's file. */
function onlyOffered(chosen: AgentCapabilities, offer: AgentOffer): AgentCapabilities {
  // Walks the offer rather than the answer, so the result follows the offer's order and holds a
  // repeated id once: b, x, b against an offer of a, b gives just b. A null matches nothing.
  const among = (ids: readonly (string | null)[], choices: readonly { id: string }[]) =>
    choices.map(({ id }) => id).filter((id) => ids.includes(id));
  // An empty list means "everything", so one that named only inventions must not become empty.
  const limitedTo = (ids: readonly string[], choices: readonly { id: string }[], least: string) => {
    // For tools, ["made_up"] keeps nothing and becomes ["search_workspace"], while a list that was
    // empty from the start stays empty.
    const kept = among(ids, choices);
    return kept.length === 0 && ids.length > 0 ? [least] : kept;
  };
  // The spread passes on what has no list to compare with, such as memory and restrictions. Links
  // may end up empty, and an unknown model becomes null.
  return {
    ...chosen,
    tools: limitedTo(chosen.tools, offer.tools, 'search_workspace'),
    permissions: limitedTo(chosen.permissions, offer.permissions, 'read_artifacts'),
    preferredModel: among([chosen.preferredModel], offer.models)[0] ?? null,
    linkedGuidelines: among(chosen.linkedGuidelines, offer.guidelines),
    linkedContextFiles: among(chosen.linkedContextFiles, offer.contextFiles),
    linkedMemoryItems: among(chosen.linkedMemoryItems, offer.memories),
  };
}
