import { eq } from 'drizzle-orm';
import { agents, getDb } from '#main/db/index.ts';
import { readRunRetryPolicy, RETRY_POLICY_INPUT_KEY } from '#shared/schemas/runRetryPolicy.ts';
import {
  applyConfiguredRetryPolicy,
  collectRunToolNames,
  resolveRunRetryPolicy,
} from '../outward/runRetryPolicy.ts';
import type { RunRow } from '../runs.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';

/** The run's inputs with what may be repeated in it by itself. They keep it for the time after a crash. */
export function withRetryPolicy(run: RunRow, playbook: PreparedPlaybook): RunRow['inputs'] {
  if (readRunRetryPolicy(run.inputs)) return run.inputs;
  const agent = getDb().select({ tools: agents.tools }).from(agents).where(eq(agents.id, run.agentId)).get();
  const toolNames = collectRunToolNames({
    playbookRequiredTools: playbook.requiredTools,
    playbookSteps: playbook.steps,
    agentTools: agent?.tools,
  });
  const policy = applyConfiguredRetryPolicy(
    resolveRunRetryPolicy(toolNames),
    playbook.taskConfig?.retryPolicy,
  );
  return { ...run.inputs, [RETRY_POLICY_INPUT_KEY]: policy };
}
