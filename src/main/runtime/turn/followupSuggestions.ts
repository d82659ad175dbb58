import type { AgentTask } from '#main/contracts/agents.ts';
import { createLogger } from '#main/log/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { turnServices } from './plugins.ts';

const log = createLogger('agent-runtime');

/**
 * Offers the owner what to ask next, once the answer is out. Never fails and holds nothing up. Of a chat that is
 * remembered, one question asks for both (see `summarizeLastExchange`).
 */
export function maybeEmitFollowupSuggestions(
  { task, answer, hasCoverage }: { task: AgentTask; answer: string; hasCoverage: boolean },
  offer: (suggestions: string[]) => void,
): void {
  const { type, sessionId, isSubAgent, authoringSessionId, workspaceId, userMessage = '' } = task;
  if (type !== 'chat' || !sessionId || isSubAgent || authoringSessionId || hasCoverage || !answer.trim())
    return;
  if ((task.userMessageId || task.callsToBegin) && !task.incognito) return;
  turnServices
    .generateFollowupSuggestions?.({
      workspaceId,
      userMessage,
      assistantAnswer: answer,
      ...(task.private && { modelOverride: TAVRIN_PRIVATE }),
    })
    .then((suggestions) => {
      if (suggestions.length > 0) offer(suggestions);
    })
    .catch((err: unknown) => log.debug({ err }, 'Follow-up suggestion generation failed (non-fatal)'));
}
