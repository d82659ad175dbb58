import { and, eq } from 'drizzle-orm';
import { redactSecretsDeep } from '#main/connections/index.ts';
import { chatMessages, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { readRun, sanitizeInputs } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { chatChannel } from '#shared/schemas/agentEvent.ts';
import { STEP_TEST_AGENT_ID, type SemanticDiagnostic } from '#shared/schemas/stepTest.ts';
import type { Args } from './inputs.ts';
import { compactOutputPreview, TEST_ACTIVITY_OUTPUT_PREVIEW_CAP } from './outputs.ts';

// What a test leaves beside the step's row: a run that holds its output, and a line in the planner's chat.

const log = createLogger('step-tests');

/** The runs of the tests that this process is still waiting for. */
export const liveTests = new Set<string>();

export function openTestRun(workspaceId: string, authoringSessionId: string, stepId: string): string {
  const id = generateId();
  getDb()
    .insert(workflowRuns)
    .values({
      id,
      workspaceId,
      playbookName: `[authoring-test] ${stepId}`,
      agentId: STEP_TEST_AGENT_ID,
      agentName: '[authoring-test]',
      status: 'running',
      mode: 'rehearsal',
      triggerKind: 'rehearsal',
      startTime: timestamp(),
      inputs: { _authoringSessionId: authoringSessionId },
    })
    .run();
  return id;
}

export const sessionOfTestRun = (runId: string): unknown => readRun(runId)?.inputs._authoringSessionId;

/** False when the run has ended already, or is gone. */
export function closeTestRun(
  runId: string,
  end: { error?: string | undefined; output?: unknown; inputs?: Args; cost?: number },
): boolean {
  const { error, output, inputs, cost = 0 } = end;
  const closed = getDb()
    .update(workflowRuns)
    .set({
      status: error === undefined ? 'completed' : 'failed',
      endTime: timestamp(),
      error,
      cost,
      outputs: [output ?? null],
      ...(inputs && { inputs: { ...inputs, _authoringSessionId: sessionOfTestRun(runId) } }),
    })
    .where(and(eq(workflowRuns.id, runId), eq(workflowRuns.status, 'running')))
    .run();
  return closed.changes > 0;
}

/** Arguments as they are stored and shown: without secrets, and short even when they hold another step's output. */
export const shownInputs = (inputs: Args): Args =>
  Object.fromEntries(
    Object.entries(sanitizeInputs(inputs)).map(([name, value]) => [
      name,
      compactOutputPreview(value, TEST_ACTIVITY_OUTPUT_PREVIEW_CAP),
    ]),
  );

interface TestActivity {
  chatSessionId: string;
  stepId: string;
  stepLabel: string;
  toolName: string | undefined;
  runId: string;
  phase: 'completed' | 'failed' | 'skipped' | 'invalidated';
  status: string;
  validationMode: string;
  latencyMs: number;
  inputs: Args | null;
  output: unknown;
  errorMessage: string | undefined;
  skippedReason: string | undefined;
  mocked: boolean;
  semanticDiagnostic: SemanticDiagnostic | undefined;
  /** For the planner, whose preview of the output may be cut. */
  observed: string | undefined;
}

export function appendTestActivityRow({
  chatSessionId: sessionId,
  inputs,
  output,
  ...rest
}: TestActivity): void {
  try {
    const content = JSON.stringify({
      kind: 'test_activity',
      ...rest,
      inputs: inputs && shownInputs(inputs),
      ...(output !== undefined && {
        outputPreview: compactOutputPreview(redactSecretsDeep(output), TEST_ACTIVITY_OUTPUT_PREVIEW_CAP),
      }),
    });
    getDb()
      .insert(chatMessages)
      .values({
        id: generateId(),
        sessionId,
        role: 'system',
        mode: 'action',
        content,
        createdAt: timestamp(),
      })
      .run();
    agentRuntime.emit(chatChannel(sessionId), { type: 'chat_message_appended', sessionId });
  } catch (err) {
    log.warn({ err, sessionId, stepId: rest.stepId }, 'failed to append test_activity chat row (non-fatal)');
  }
}
