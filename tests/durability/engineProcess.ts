// Loaded on first use, they would take up most of a life.
import '@anthropic-ai/sdk';
import '@modelcontextprotocol/sdk/client/index.js';
import '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { eq } from 'drizzle-orm';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge, provideConnections } from '#main/connections/index.ts';
import { credentialVault } from '#main/contracts/credentials.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb, openWorkspaceDatabase, runSteps, workflowRuns } from '#main/db/index.ts';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { engineTools, startExecutionEngine, startOwnerGates } from '#main/engine/index.ts';
import { runsRouter } from '#main/router/runs.ts';
import { AgentRuntime, startAgentRuntime } from '#main/runtime/index.ts';
import { startToolRegistry } from '#main/tools/index.ts';
import { RETRY_POLICY_INPUT_KEY } from '#shared/schemas/runRetryPolicy.ts';
import { provideIdleAreas } from '#tests/support/idleAreas.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { APPROVED_TOOLS, CONNECTION_ID, type FromWorker, type ToWorker } from './protocol.ts';

/**
 * Goes with every submitted run as the input under RETRY_POLICY_INPUT_KEY, so all runs of the test
 * share one policy.
 */
const RETRY_POLICY = { profile: 'internal', autoRetryAllowed: true, maxVerifierRetries: 0 };

/**
 * Without an IPC channel process.send is undefined, and the report is dropped instead of throwing.
 */
const report = (message: FromWorker) => process.send?.(message);

/** Tavrin's engine, agents and connections, which carry out what the owner commands. */
export async function start(dbPath: string, shopUrl: string): Promise<void> {
  // Not awaited until the listener is in place: a command that arrives during startup is then held
  // back by this promise instead of being missed.
  const started = startEngine(dbPath, shopUrl);
  process.on('message', (message: ToWorker) => {
    // Commands that arrive together are not queued behind each other. Each reports its own number
    // once carryOut has resolved, so the answers may come in another order than the commands.
    void started.then(async () => {
      await carryOut(message);
      report({ kind: 'done', command: message.command });
    });
  });
  await started;
  report({ kind: 'ready' });
}

/** Starts as the application does, and takes up what was interrupted. */
async function startEngine(dbPath: string, shopUrl: string): Promise<void> {
  // startAgents returns the function that connects the shop. It is called and awaited here, so
  // that the tools of the shop are connected before the engine starts.
  await startAgents(dbPath, shopUrl)();
  startOwnerGates();
  startExecutionEngine({ createRuntime: () => new AgentRuntime() });
  // Listeners end with their process, while runs stay in the database. Runs of earlier lives are
  // therefore watched anew here; those submitted later are watched in carryOut.
  for (const { id } of getDb().select({ id: workflowRuns.id }).from(workflowRuns).all()) watch(id);
}

/** All that chats need. Answers what connects the shop. */
export function startAgents(dbPath: string, shopUrl: string): () => Promise<unknown> {
  provideIdleAreas();
  provide(keychain, testKeychain());
  provideConnections();
  // Holds one credential, the API key for Anthropic, and nobody is signed in. Writes and deletions
  // are dropped.
  provide(credentialVault, {
    readCredentialRow: (key) => (key === 'apikey:anthropic' ? 'key' : null),
    upsertCredentialRow() {},
    deleteCredentialRow() {},
    isSignedIn: () => false,
    ensureFreshAccessToken: async () => null,
    refreshAccessToken: async () => null,
  });
  openWorkspaceDatabase(dbPath, { appVersion: '1.0.0' });
  startToolRegistry([...engineTools]);
  startAgentRuntime();

  const config = { transport: 'http' as const, url: shopUrl, headers: {} };
  // The database outlives the process, so the connection is added in the first life and found in
  // the later ones.
  if (!getDb().select().from(connections).get()) {
    addConnection(CONNECTION_ID, config, { status: 'connected', autoApprovalTools: APPROVED_TOOLS });
  }
  // Handed back rather than called, so that the caller decides when to connect.
  return () => mcpBridge.connect(CONNECTION_ID, config);
}

/**
 * Passes on the two moments at which a run waits for the owner: an approval and a question. Other
 * events are not reported.
 */
function watch(runId: string): void {
  executionEngine.on(`run:${runId}`, (event) => {
    if (event.type === 'awaiting_approval') {
      const { stepId } = event;
      // The event carries no content, so it is read from the stored step. It is reported only in
      // the mode 'after', in which the owner judges a result that is already there.
      const content = getDb().select().from(runSteps).where(eq(runSteps.id, stepId)).get()?.output?.content;
      const result = event.approvalMode === 'after' ? String(content) : undefined;
      report({ kind: 'approval', runId, stepId, result });
    }
    // An approval event, reported above, leaves here too, as it is no agent_event.
    if (event.type !== 'agent_event' || event.event.type !== 'ui_panel') return;
    const { inputId, panelType, props } = event.event;
    report({ kind: 'question', runId, inputId, panelType, props });
  });
}

/** Through the procedures that the window calls. */
async function carryOut(message: ToWorker): Promise<unknown> {
  const runs = runsRouter.createCaller({});
  switch (message.kind) {
    case 'submit': {
      const { runId, approvalMode } = message;
      // The run's id is put in the prompt because playModel recognises its job by it: for run-3 it
      // looks for "Paint for run-3" in the conversation.
      storeQueuedRun({
        id: runId,
        model: 'claude-sonnet-4-6',
        playbookSnapshot: { steps: [{ approvalMode }] },
        inputs: { quickTaskPrompt: `Paint for ${runId}`, [RETRY_POLICY_INPUT_KEY]: RETRY_POLICY },
      });
      // Must come before startRun, or events emitted while the run starts would have no listener.
      watch(runId);
      return executionEngine.startRun(runId);
    }
    case 'answer':
      return runs.provideInput(message);
    case 'approve':
      // The message is spread first, so that approved is true whatever it holds.
      return runs.approve({ ...message, approved: true });
    case 'resumeInterrupted': {
      // Takes the runs that are interrupted at this moment and resumes them side by side. With
      // none, the command is done at once; if one resume fails, the whole command fails.
      const interrupted = getDb()
        .select({ id: workflowRuns.id })
        .from(workflowRuns)
        .where(eq(workflowRuns.status, 'interrupted'))
        .all();
      return Promise.all(interrupted.map(({ id }) => runs.resume({ runId: id })));
    }
  }
}
