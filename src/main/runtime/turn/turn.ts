import type { CachedTool } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import type { LlmMessage, LLMTool } from '#main/models/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import type { AgentEvent, PlanItem, ToolOutcome } from '#shared/schemas/agentEvent.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';

/** The compiled steps of a workflow as the turn's plan. */
export interface CompiledPlan {
  /** "1. [done] Collect the invoices", one for each step. */
  statusLines(): string[];
  setStatus(index: number, status: string): boolean;
}

/** Everything that one turn knows while it runs. Stages and hooks read it and change what they own. */
export interface Turn {
  /** The id that the answer is saved under. */
  readonly id: string;
  readonly task: AgentTask;
  readonly channel: string;
  /** Aborted when the owner stops the turn, the run ends it, or Tavrin quits. Pass it to whatever waits. */
  readonly signal: AbortSignal;

  /** Sends an event to the channel, without the turn's secrets. */
  emit(event: AgentEvent): void;
  /** Emits an event and keeps it in the trace. For all but the events that only the channel sees. */
  report(event: AgentEvent): void;
  /** A copy in which every secret that the turn has seen is replaced by its marker. */
  redact<Value>(value: Value): Value;
  /** The turn's events so far, in order; they are saved with the answer. */
  readonly trace: AgentEvent[];

  model: string;
  systemPrompt: string;
  /** What was chosen for the message of this turn. In `messages` it stands before the words of that message. */
  notes: string;
  /** The conversation as the model reads it. Replace the list to shorten it; never change a message. */
  messages: LlmMessage[];
  /** What the next model call offers, before the hooks narrow it. */
  tools: LLMTool[];
  /** Built-in tools that the turn may take up when it needs them. */
  onCall: readonly LLMTool[];
  /** The connection tools among them, by their qualified names. */
  readonly activatedMcpTools: Map<string, CachedTool>;

  /**
   * Says something to the model before its next call, as a message of its own. Begin with "[System notice]".
   * It is never shown as an answer.
   */
  notify(text: string): void;
  /** The owner has said no to the call under way. */
  noteDeclined(): void;

  /** What the plan tools of this turn have set up. */
  plan: PlanItem[] | undefined;
  /** Set in place of a plan of the agent's own when the task runs compiled steps. */
  compiledPlan: CompiledPlan | undefined;
  /** Set it to have the plan told to the model again before its next call. */
  planStatusChanged: boolean;

  /** A hook sets it once the work is done and nobody waits for an answer: the model is not asked again. */
  isDone?: boolean;

  /** Model calls that have been answered. */
  iterations: number;
  readonly usage: { input: number; output: number };
  /** In US dollars. */
  costUsd: number;

  readonly createdArtifacts: Map<string, string>;
  readonly verifierAttempts: Map<string, number>;
}

/** One tool call of the model, once its name has been resolved. */
export interface TurnToolCall {
  /** Pairs the call with its result. */
  readonly id: string;
  readonly name: string;
  /** As the model wrote it. */
  readonly requestedName: string;
  /** May hold references to credentials, never their values. Replace it to change the arguments. */
  input: Record<string, unknown>;
  readonly definition: ToolDefinition;
  /** Undefined when nobody declares it: assume the worst. */
  readonly sideEffects: SideEffectType | undefined;
}

export interface TurnToolResult {
  /** Without the turn's secrets. */
  readonly output: unknown;
  readonly outcome: ToolOutcome;
  readonly durationMs: number;
  /** Why the call failed or was refused. */
  readonly error: string | undefined;
  /** What the model reads; at first the output. It is cut to the length that the tool may have afterwards. */
  forModel: unknown;
}
