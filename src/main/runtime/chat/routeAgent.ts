/*
 * Picks the active agent of a workspace that should answer a message, by asking a model for a
 * single id. A blocked message, a workspace without active agents and a missing model each end in
 * the assistant before a prompt is built. The model's answer is only looked up among the agents
 * read beforehand, so it cannot bring in an id of its own.
 */
import { and, eq } from 'drizzle-orm';
import { agents, getDb, getSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { resolveModelForTask } from '#main/models/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { checkPromptInjection } from '#main/lib/index.ts';
import { collectText } from './collectText.ts';

const log = createLogger('chat-router');

export interface RoutedAgent {
  agentId: string;
  /** Null for the built-in assistant. */
  agentName: string | null;
}

const ASSISTANT: RoutedAgent = { agentId: DEFAULT_ASSISTANT_AGENT_ID, agentName: null };
const MAX_ANSWER_TOKENS = 64;

/**
 * The agent whose work the message is; the assistant when there is no clear one. Never fails. A message for the private
 * route is read by no other model.
 */
export async function routeAgent(
  workspaceId: string,
  query: string,
  modelOverride?: string | null,
): Promise<RoutedAgent> {
  if (checkPromptInjection(query).blocked) return ASSISTANT;
  const candidates = getDb()
    .select({ id: agents.id, name: agents.name, role: agents.role, description: agents.description })
    .from(agents)
    .where(and(eq(agents.workspaceId, workspaceId), eq(agents.status, 'active')))
    .all();
  if (candidates.length === 0) return ASSISTANT;
  // An empty override falls through to the workspace default, as null does. Only the private
  // choice is passed on: with an override for some other model, null goes to the resolver and the
  // routing task decides the model.
  const isPrivate = (modelOverride || getSetting(workspaceId, 'default_model')) === TAVRIN_PRIVATE;
  const model = resolveModelForTask('agent_routing', {
    workspaceId,
    modelOverride: isPrivate ? TAVRIN_PRIVATE : null,
  });
  if (!model) {
    log.warn({ workspaceId }, 'No model for agent routing — using the assistant');
    return ASSISTANT;
  }

  const lines = candidates.map(
    ({ id, name, role, description }, index) =>
      `${index + 1}. ID: ${id} | Name: ${name}${role && ` | Role: ${role}`}${description && ` | Description: ${description}`}`,
  );
  const systemPrompt = [
    'You are an agent router. Read the owner’s message and return only the id of the single agent that matches it best.',
    `Return "${DEFAULT_ASSISTANT_AGENT_ID}" when no agent is a strong match.`,
    '',
    'Available agents:',
    ...lines,
    '',
    'Respond with ONLY the agent ID, nothing else.',
  ].join('\n');
  try {
    const answer = await collectText(
      model,
      systemPrompt,
      query,
      workspaceId,
      'agent_routing',
      MAX_ANSWER_TOKENS,
    );
    // The match is exact. An id with a full stop after it, a name instead of an id, or an answer
    // cut short by the token limit finds no agent and leaves the message to the assistant.
    const chosen = candidates.find(({ id }) => id === answer);
    if (!chosen) return ASSISTANT;
    // Without the message: it may be one of an incognito chat.
    log.info({ agentId: chosen.id }, 'Message routed to an agent');
    return { agentId: chosen.id, agentName: chosen.name };
  } catch (err) {
    log.warn({ err }, 'Agent routing failed — using the assistant');
    return ASSISTANT;
  }
}
