/**
 * How guards, trackers and judges take part in a turn. Each is a record of its own folder and one line in
 * `turnHooks` of plugins.ts; what exists once (the context builder, the audit of links) is a line in
 * `turnServices` there. The hooks of one moment run one after the other, in the order of that list.
 *
 * The order of a turn (runTurn.ts):
 *
 *   the message is checked, the model chosen, the desk laid (../desk/layDesk.ts), the context built
 *   startTurn
 *   until the model answers without calling a tool:
 *     messages that the owner sent meanwhile join the conversation
 *     beforeModelCall           may call notify(), or shorten `turn.messages`; the plan is then told again
 *     the model is called
 *     afterModelCall
 *     for each tool call, in the order of the answer (executeTool.ts):
 *       prepareCall             may replace `call.input` before anybody sees it
 *       the call is announced, its name resolved; tools that this turn may not use are refused
 *       beforeTool              may refuse the call, answer it, or vouch for the owner's approval
 *       the owner is asked where the tool demands it; credentials get their destinations approved
 *       the tool runs and its result is announced
 *       afterTool               may replace `result.forModel`, or call notify()
 *   beforeFinalAnswer           may send the model back to work
 *   links are audited, the coverage report is added, the answer is saved, `complete` goes out
 *   afterTurn                   runs in every exit path, also after a failure or an abort
 *
 * To ask the owner something, use askOwner() and readApproval() of askOwner.ts. Whatever waits passes on
 * `turn.signal`: a turn can be stopped at any moment.
 *
 * A hook that throws is logged and the turn goes on as if it had said nothing, except for hooks with
 * `mustAnswer`: their failure refuses the call. Set it where silence would let something unapproved happen.
 */

import type { AgentTask } from '#main/contracts/agents.ts';
import type { agents } from '#main/db/index.ts';
import type { LlmToolCall } from '#main/models/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import type { LaidDesk } from '../desk/layDesk.ts';
import type { Turn, TurnToolCall, TurnToolResult } from './turn.ts';

type Awaitable<Value> = Value | Promise<Value>;

/** What a guard says about a call. The first `refuse` or `answer` ends it; the tool does not run. */
export type ToolVerdict =
  /**
   * The sentence goes to the model as the call's `error`. `rejected`: the owner or a policy said no. `heldBack`: it
   * needs the owner's approval, and nobody is there.
   */
  | { refuse: string; outcome?: 'denied' | 'rejected'; heldBack?: boolean | undefined }
  /** The result in place of running the tool. */
  | { answer: unknown }
  /** The owner has just approved this very call, so nobody asks again. */
  | { approved: true }
  | undefined;

/** How a turn ended. An aborted turn and a failed one have saved what there was. */
export type TurnEnd = 'completed' | 'aborted' | 'failed';

export interface TurnHooks {
  /** For the log. */
  readonly name: string;
  readonly mustAnswer?: boolean;
  startTurn?(turn: Turn): Awaitable<void>;
  beforeModelCall?(turn: Turn): Awaitable<void>;
  afterModelCall?(turn: Turn, answer: { text: string; toolCalls: readonly LlmToolCall[] }): Awaitable<void>;
  /** The name may still be one that does not exist. */
  prepareCall?(turn: Turn, call: { readonly name: string; input: Record<string, unknown> }): Awaitable<void>;
  /** Guards that only refuse stand in the list before those that ask the owner. */
  beforeTool?(turn: Turn, call: TurnToolCall): Awaitable<ToolVerdict>;
  /** Also after a call that failed or was refused: see `result.outcome`. */
  afterTool?(turn: Turn, call: TurnToolCall, result: TurnToolResult): Awaitable<void>;
  /** True after a notify(): the answer counts as prose on the way and the model is called again. */
  beforeFinalAnswer?(turn: Turn, answer: string): Awaitable<boolean | void>;
  afterTurn?(turn: Turn, end: TurnEnd): Awaitable<void>;
}

/** The turn's connections by how their tools become active. */
export interface McpPartition {
  alwaysIds: string[];
  whenRelevantIds: string[];
  manualIds: string[];
}

export interface TurnContext {
  /** The same from turn to turn of a conversation, since vendors charge less for what they have seen before. */
  systemPrompt: string;
  /** What was chosen for this one message. The model reads it before the message; the owner does not see it. */
  notes: string;
  contextItems: LoadedContextItem[];
  /** A stranger may have written something of it. */
  hasOutsideText?: boolean;
  desk: LaidDesk;
  /** Size of the context against its budget, when the builder counts it. */
  contextUsage?: { tokenCount: number; budget: number };
}

export interface ContextBuilder {
  /** Called once for each turn. `agent` is null for the built-in assistant. */
  build(
    task: AgentTask,
    agent: typeof agents.$inferSelect | null,
    userMessage: string,
  ): Awaitable<TurnContext>;
}

/** Finds and takes out the addresses of an answer that look made up. */
export interface LinkAudit {
  auditUntraceableIdentifiers(
    answer: string,
    traceableUrls: Iterable<string>,
    traceableTexts?: readonly string[],
    toldTexts?: readonly string[],
  ): { untraceable: string[] };
  repairUntraceableUrls(
    answer: string,
    untraceable: readonly string[],
    model: string,
    call?: { workspaceId?: string; signal?: AbortSignal },
  ): Promise<string>;
  stripUntraceableUrls(
    answer: string,
    untraceable: readonly string[],
  ): { content: string; stripped: string[]; skipped: string[] };
}

/** Null when there is nothing worth showing. */
export type BuildRunCoverage = (
  task: AgentTask,
  trace: Turn['trace'],
) => Awaitable<{ report: unknown; markdown: string } | null>;

/** What stands in for a call with consequences while a workflow is rehearsed. */
export type ResolveRehearsalMock = (call: {
  runMode: AgentTask['runMode'];
  def: ToolDefinition;
  toolName: string;
}) => { mock: unknown; reason: string } | null;

export type GenerateFollowupSuggestions = (input: {
  workspaceId: string;
  userMessage: string;
  assistantAnswer: string;
  /** A model or a mode that the call must keep to. */
  modelOverride?: string;
}) => Promise<string[]>;

export interface TurnServices {
  contextBuilder: ContextBuilder;
  linkAudit?: LinkAudit;
  buildRunCoverage?: BuildRunCoverage;
  /** Without it a rehearsal refuses every tool that changes anything. */
  resolveRehearsalMock?: ResolveRehearsalMock;
  generateFollowupSuggestions?: GenerateFollowupSuggestions;
}
