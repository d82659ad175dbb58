/*
 * Lets engine tests run without a model. A script takes the agent's place: its calls and questions
 * become the events of a run, and its returned text becomes the result of the step. Questions wait
 * in a small in-memory gate that also takes answers stored as run commands.
 * `provideScriptedAgents` puts both in place and must be undone after the test, while
 * `storeQueuedRun` writes the row that a run starts from.
 */
import { type AgentRuntime, type AgentTask, type StepResult } from '#main/contracts/agents.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { inputGates, type GateOutcome, type InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import type { LlmMessage } from '#main/models/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { runChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { standIn } from '#tests/support/standIn.ts';
import { consumeCommand, pendingAnswer } from './answers/runCommands.ts';

/** What a scripted agent can do. Calls that its conversation answers already are not made again, as a model does. */
export interface ScriptedTurn {
  task: AgentTask;
  signal: AbortSignal;
  emit: (event: AgentEvent) => void;
  call: (
    tool: string,
    input: Record<string, unknown>,
    execute?: (callId: string) => Promise<unknown>,
  ) => Promise<unknown>;
  /** Asks the owner inside a call; undefined when the question has ended without an answer. */
  ask: (panelType: string, props: Record<string, unknown>) => Promise<string | undefined>;
}

/**
 * The returned text is the content of the step; a throw makes the step fail.
 */
export type AgentScript = (turn: ScriptedTurn) => Promise<string>;

/** Plays an agent: everything but the thinking happens as in the real runtime. */
export function createScriptedRuntime(script: AgentScript): AgentRuntime {
  const listeners = new Map<string, Set<(event: AgentEvent, sequence: number) => void>>();
  // One count for all channels of this runtime. It rises even when nobody listens, so the first
  // event has number 1.
  let sequence = 0;
  const emit = (channel: string, event: AgentEvent) => {
    sequence++;
    listeners.get(channel)?.forEach((listener) => listener(event, sequence));
  };

  async function executeStep(task: AgentTask, signal = new AbortController().signal): Promise<StepResult> {
    const channel = runChannel(task.runId ?? '');
    // Made anew for each step, since calls use up its entries.
    const answered = answeredCalls(task.conversationHistory ?? []);
    const send = (event: AgentEvent) => emit(channel, event);
    const turn: ScriptedTurn = {
      task,
      signal,
      emit: send,
      async call(tool, input, execute = async () => ({ ok: true })) {
        signal.throwIfAborted();
        // The key depends on the order of the properties: `{a, b}` and `{b, a}` count as different
        // inputs.
        const key = JSON.stringify([tool, input]);
        const done = answered.findIndex((call) => call.key === key);
        // Each old result serves once. With two equal calls in the history, the first two calls of
        // the script get them, and a third really executes and sends events.
        if (done >= 0) return answered.splice(done, 1)[0]?.result;
        const id = generateId();
        send({ type: 'tool_call', tool, input, id });
        const output = await execute(id);
        // A stop during the execution leaves the call without a `tool_result`, so nothing is
        // reported as done after the abort.
        signal.throwIfAborted();
        send({ type: 'tool_result', tool, output, id, durationMs: 0, outcome: 'ok' });
        return output;
      },
      async ask(panelType, props) {
        const inputId = generateId();
        const { workspaceId, runId } = task;
        // The panel goes out before the wait starts; both carry the same `inputId`, by which the
        // answer finds its question.
        send({ type: 'ui_panel', panelType, inputId, props, blocking: true });
        const outcome = await inputGates.resolveInputGate({
          workspaceId,
          runId,
          inputId,
          gateKind: 'ui_panel',
          signal,
        });
        // An abort throws here, so undefined is left for waits that ended unanswered for another
        // reason.
        signal.throwIfAborted();
        return outcome.resolved ? outcome.answer : undefined;
      },
    };
    const content = await script(turn);
    // A script that ignores the signal must not turn a stopped step into a finished one.
    signal.throwIfAborted();
    return { content, tokenUsage: { input: 10, output: 5 }, costUsd: 0.01 };
  }

  // Names what the fixture implements. The cast at the end hides the rest, so using any other
  // member fails at run time.
  type Used = 'on' | 'off' | 'emit' | 'executeStep' | 'initSteerQueue' | 'steerRun';
  const runtime: Pick<AgentRuntime, Used> = {
    on(channel, listener) {
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener));
    },
    off: (channel, listener) => void listeners.get(channel)?.delete(listener),
    emit,
    executeStep,
    initSteerQueue: () => {},
    steerRun: () => {},
  };
  return runtime as AgentRuntime;
}

function answeredCalls(history: unknown[]): { key: string; result: unknown }[] {
  const messages = history as LlmMessage[];
  const results = new Map(
    messages.flatMap(({ toolResults = [] }) =>
      toolResults.map(({ toolCallId, result }) => [toolCallId, result]),
    ),
  );
  // Builds its keys in the same way as `call`, or no old call would be recognised.
  return messages.flatMap(({ toolCalls = [] }) =>
    toolCalls.map(({ id, name, input }) => ({
      key: JSON.stringify([name, input]),
      result: parse(String(results.get(id))),
    })),
  );
}

/**
 * Stored results are text: `40` comes back as a number, while text that is not JSON stays as it
 * is.
 */
function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** The gates of runs without a chat: a stored answer is taken as soon as somebody waits for it. */
export function createRunGates(): InputGates {
  const waiting = new Map<string, (outcome: GateOutcome) => void>();
  const provideAnswer = (inputId: string, answer: string) => {
    const resolve = waiting.get(inputId);
    // Removed before it is resolved, so a second answer to the same question returns false.
    waiting.delete(inputId);
    resolve?.({ resolved: true, answer });
    return resolve !== undefined;
  };
  return {
    openDurableChatGate() {},
    resolveInputGate({ inputId, runId, signal }) {
      const { promise, resolve } = Promise.withResolvers<GateOutcome>();
      // Registered before the stored answer is looked up, because `provideAnswer` can only reach a
      // waiter in this map.
      waiting.set(inputId, resolve);
      const stop = () => {
        waiting.delete(inputId);
        resolve({ resolved: false, reason: 'aborted' });
      };
      // A signal that has already aborted fires no further event, so this case is handled
      // directly.
      if (signal?.aborted) stop();
      signal?.addEventListener('abort', stop, { once: true });
      const stored = runId ? pendingAnswer(runId, inputId) : undefined;
      // The command is consumed before its answer is handed on, and only a successful claim
      // delivers it.
      if (runId && stored && consumeCommand(stored.id)) {
        provideAnswer(inputId, String(stored.payload?.answer));
        executionEngine.inputAnswered(runId, inputId);
      }
      return promise;
    },
    recordChatAnswer: () => false,
    provide: provideAnswer,
    hasPending: (inputId) => waiting.has(inputId),
  };
}

/** Provides the agents and the gates that runs need; the returned function takes them back. */
export function provideScriptedAgents(script: AgentScript): () => void {
  const withdraw = [
    standIn(agentRuntime, createScriptedRuntime(script)),
    provide(inputGates, createRunGates()),
  ];
  return () => withdraw.forEach((take) => take());
}

/** A run as its preparation leaves it. */
export function storeQueuedRun(fields: Partial<typeof workflowRuns.$inferInsert> = {}): string {
  // `id` is repeated after the spread below, so an explicit undefined in `fields` cannot displace
  // the generated one.
  const id = fields.id ?? generateId();
  const now = timestamp();
  getDb()
    .insert(workflowRuns)
    .values({
      workspaceId: 'default',
      agentId: '__assistant__',
      agentName: 'AI Assistant',
      status: 'queued',
      startTime: now,
      inputs: { quickTaskPrompt: 'Do the work' },
      ...fields,
      id,
    })
    .run();
  return id;
}
