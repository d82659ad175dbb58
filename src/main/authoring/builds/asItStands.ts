import type { LlmMessage } from '#main/models/index.ts';
import { generateId } from '#shared/ids.ts';
import type { StepTestResult } from '#shared/schemas/stepTest.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { markUserConfirmed } from '../stepTests/confirmation.ts';
import { assertMayWork, type BuildRun } from './buildRun.ts';
import { runCompileTool, type CompilerState } from './compileTools.ts';

/**
 * Tries the step as it stands, which takes no model: the agent is asked only about one that fails. Answers whether the
 * step has passed.
 */
export async function tryAsItStands(
  run: BuildRun,
  state: CompilerState,
  messages: LlmMessage[],
): Promise<boolean> {
  const call = { id: `toolu_${generateId()}`, name: 'test_step', input: {} };
  const result = JSON.stringify(await runCompileTool(run, state, call));
  assertMayWork(run);
  const { latestEvidence: evidence } = state;
  if (evidence?.status === 'succeeded') {
    state.finalized = { summary: '', evidence };
    return true;
  }
  messages.push(
    { role: 'assistant', content: 'REASON: See what the step does as it stands.', toolCalls: [call] },
    { role: 'user', content: '', toolResults: [{ toolCallId: call.id, toolName: call.name, result }] },
  );
  return false;
}

/**
 * A step that passed as it was planned is accepted without the owner, who will see what the whole workflow delivers.
 * They are asked about one that a model has changed for its test.
 */
export function acceptsItself(
  { authoringSessionId }: BuildRun,
  stepId: string,
  { outputHash, runId }: StepTestResult,
): boolean {
  const isAsPlanned = stepStateService.find(authoringSessionId, stepId)?.proposedBy !== 'auto_repair';
  if (!outputHash || !isAsPlanned) return false;
  const expectedRevision = authoringSessionService.getById(authoringSessionId).revision;
  const test = { authoringSessionId, stepId, runId, outputHash, expectedRevision };
  return markUserConfirmed({ ...test, auto: true }).ok;
}
