import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { executionEngine, type ParentAttempt } from '#main/contracts/engine.ts';
import { ASKING_TOOLS } from '#shared/tools/index.ts';
import { resolveScope } from '../evidence/resolveScope.ts';
import { addressesIn } from '../evidence/urlsInText.ts';
import { defineTool } from '../registry/defineTool.ts';
import { requiredText, textOrEmpty } from '../support/parseInput.ts';

const MAX_TOOL_ITERATIONS = 40;

export const spawnSubAgent = defineTool({
  name: 'spawn_sub_agent',
  description:
    'Hand a piece of your work to a helper with your tools and wait for its answer. Good for research that reads much and reports little. The helper knows only what you write here, cannot ask the owner, and does nothing that needs an approval.',
  input: z.object({
    task: requiredText.describe('What to do, and what the answer must hold'),
    context: textOrEmpty.describe('All that the helper needs to know for it'),
  }),
  // What the helper does is checked call by call, by the same rules as the work that it helps with.
  sideEffects: 'none',
  riskLevel: 'medium',
  mockResponse: { answer: 'Sample answer of a helper.', costUsd: 0 },
  async run({ task: assignment, context }, { task, signal, isGivenAddress = () => true }) {
    if (task.isSubAgent) return { error: 'A helper cannot have helpers. Do this part yourself.' };
    const message = context ? `${assignment}\n\n# What you need to know\n${context}` : assignment;
    const { content, costUsd, capped } = await executionEngine.executeDelegatedAgentTask(
      { ...taskForHelper(task, message), givenAddresses: addressesIn(message).filter(isGivenAddress) },
      signal,
      parentAttemptOf(task),
    );
    return { answer: content, costUsd, ...(capped && { unfinished: true }) };
  },
});

/**
 * The parent's task with another message. Everything that limits the parent limits its helper as well; what ties
 * the parent to a conversation is left out, so that the helper's words do not turn up there.
 */
function taskForHelper(parent: AgentTask, userMessage: string): AgentTask {
  const {
    sessionId: _session,
    conversationHistory: _history,
    continuationResume: _resume,
    retrievalQuery: _query,
    authoringSessionId: _authoring,
    compiledPlanProgress: _progress,
    currentStepIndex: _step,
    executionAttempt: _attempt,
    auditAsTerminal: _terminal,
    researchMode: _research,
    emitCoverage: _coverage,
    pageContext: _page,
    contextRefs: _refs,
    requiredReview: _review,
    ...limits
  } = parent;
  // Shared, so that secrets which the helper sees are known to the parent's events too.
  parent.secretsAccessed ??= new Map();
  const scope = resolveScope(parent);
  return {
    ...limits,
    type: 'playbook-step',
    userMessage,
    isSubAgent: true,
    usageRunFromContext: true,
    maxToolIterations: Math.min(MAX_TOOL_ITERATIONS, parent.maxToolIterations ?? MAX_TOOL_ITERATIONS),
    secretsAccessed: parent.secretsAccessed,
    agentToolDenylist: [...(parent.agentToolDenylist ?? []), 'spawn_sub_agent', ...ASKING_TOOLS],
    ...(parent.runId && { parentRunId: parent.runId }),
    ...(scope && { parentScopeId: scope.scopeId }),
  };
}

function parentAttemptOf({ executionAttempt }: AgentTask): ParentAttempt | undefined {
  const { id, runId, stepId } = executionAttempt ?? {};
  return typeof id === 'string' && typeof runId === 'string' && stepId ? { id, runId, stepId } : undefined;
}
