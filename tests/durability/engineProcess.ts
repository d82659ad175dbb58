import { eq } from 'drizzle-orm';
import { agentRuntime } from '#main/contracts/agents.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, openWorkspaceDatabase, runCommands, timestamp, workflowRuns } from '#main/db/index.ts';
import { createScriptedRuntime, storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { startExecutionEngine, startOwnerGates } from '#main/engine/index.ts';
import { generateId } from '#shared/ids.ts';
import { RETRY_POLICY_INPUT_KEY } from '#shared/schemas/runRetryPolicy.ts';
import { createAgent } from './agent.ts';
import type { FromWorker, ToWorker } from './protocol.ts';

const RETRY_POLICY = { profile: 'internal', autoRetryAllowed: true, maxVerifierRetries: 0 };

/** Opens the database, takes up what was interrupted and answers with what carries out the owner's commands. */
export function startEngineProcess(
  dbPath: string,
  serviceUrl: string,
  report: (message: FromWorker) => void,
): (message: ToWorker) => void {
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  const createRuntime = () => createScriptedRuntime(createAgent(serviceUrl));
  provide(agentRuntime, createRuntime());
  startOwnerGates();
  startExecutionEngine({ createRuntime });
  for (const { id } of getDb().select({ id: workflowRuns.id }).from(workflowRuns).all()) watch(id, report);

  return (message) => {
    carryOut(message, report);
    report({ kind: 'done', command: message.command });
  };
}

function watch(runId: string, report: (message: FromWorker) => void): void {
  executionEngine.on(`run:${runId}`, (event) => {
    if (event.type === 'awaiting_approval') report({ kind: 'approval', runId, stepId: event.stepId });
    if (event.type !== 'agent_event' || event.event.type !== 'ui_panel') return;
    const { inputId, panelType, props } = event.event;
    report({ kind: 'question', runId, inputId, panelType, props });
  });
}

/** As the procedures of the window do it: the decision is stored before anything acts on it. */
function carryOut(message: ToWorker, report: (message: FromWorker) => void): void {
  switch (message.kind) {
    case 'submit': {
      const { runId, approvalRequired } = message;
      if (getDb().select().from(workflowRuns).where(eq(workflowRuns.id, runId)).get()) return;
      storeQueuedRun({
        id: runId,
        playbookSnapshot: { approvalRequired },
        inputs: { quickTaskPrompt: 'Paint it', [RETRY_POLICY_INPUT_KEY]: RETRY_POLICY },
      });
      watch(runId, report);
      executionEngine.startRun(runId);
      return;
    }
    case 'answer': {
      const { runId, inputId, answer } = message;
      storeCommand({ runId, type: 'provide_input', payload: { inputId, answer } });
      executionEngine.provideInput(runId, inputId, answer);
      return;
    }
    case 'approve':
      storeCommand({ runId: message.runId, stepId: message.stepId, type: 'approve' });
      executionEngine.approveStep(message.runId, message.stepId, true);
      return;
    case 'resumeInterrupted': {
      const interrupted = getDb()
        .select({ id: workflowRuns.id })
        .from(workflowRuns)
        .where(eq(workflowRuns.status, 'interrupted'))
        .all();
      for (const { id } of interrupted) executionEngine.resumeRun(id);
    }
  }
}

function storeCommand(
  command: Pick<typeof runCommands.$inferInsert, 'runId' | 'stepId' | 'type' | 'payload'>,
) {
  getDb()
    .insert(runCommands)
    .values({ ...command, id: generateId(), createdAt: timestamp() })
    .run();
}
