import type { FallbackRecommendation } from './repairEvent.ts';

/** The error of a call that was still waiting, perhaps for the owner, when its turn was stopped. */
export const NEVER_RAN = 'Stopped before it ran. Nothing was done.';
export const MAY_HAVE_RUN = 'Stopped while it ran. Whether it took effect is not known.';

export type ToolOutcome = 'ok' | 'error' | 'denied' | 'rejected';

/** A context item that a turn was given: a document, a guideline, a connection tool. */
export interface LoadedContextItem {
  kind: string;
  name: string;
  activation: 'always' | 'smart';
  id?: string;
  score?: number;
  /** Of memories that carry one. */
  reason?: 'linked' | 'recent' | 'semantic';
}

/** Where a step of the browser belongs: all three together identify it. */
interface BrowserStep {
  connectionId: string;
  holder: string;
  seq: number;
}

export interface BrowserActionEvent extends BrowserStep {
  tool: string;
  runningLabel: string;
  doneLabel: string;
  status: 'running' | 'done' | 'error';
  decision: string;
  /** Why it was allowed: "allowed_site", "approved", "refused" and the like. */
  basis: string;
  host?: string;
  pageUrl?: string;
  error?: string;
  at: string;
}

/** The screenshot taken after a step. */
export interface BrowserViewEvent extends BrowserStep {
  path: string;
  pageUrl?: string;
  at: string;
}

export interface BrowserDownloadEvent extends BrowserStep {
  name: string;
  path: string;
  bytes: number;
  pageUrl?: string;
  /** Its text was kept as evidence. */
  read: boolean;
  evidenceId?: string;
  note?: string;
}

export interface ToolArgCoercion {
  argName: string;
  kind: 'snake_to_camel' | 'camel_to_snake' | 'synonym' | 'stringified_json';
  from: string;
  to: string;
}

export interface PlanItem {
  text: string;
  status?: string;
}

interface EventFields {
  /** One streamed piece of the answer. */
  token: { content: string };
  /** One finished stretch of answer prose. */
  text_segment: { content: string };
  superseded_text_segment: { content: string };
  reasoning: { content: string; blockIndex: number };
  reasoning_complete: { blockIndex: number };
  thinking: { phase: string };
  tools_activated: { tools: string[] };
  required_tool_unavailable: {
    stepId: string;
    toolName: string;
    connectionId: string;
    reason: 'connection_disconnected' | 'tool_not_cached' | 'tool_disabled';
  };
  context_loaded: { items: LoadedContextItem[] };
  context_usage: { tokenCount: number; budget: number };
  tool_requested: { tool: string; input: unknown; id: string };
  /**
   * `input` has every known secret replaced by its marker. `changes`: what the owner has changed in it, in words.
   * `repeats`: the id of a call that was held back for want of him, and is made again. `at`: when, in a run's record.
   */
  tool_call: { tool: string; input: unknown; id: string; changes?: string[]; repeats?: string; at?: string };
  /** The owner changed a call before approving it. Wherever events are kept, it becomes part of that call. */
  call_changed: { id: string; input: unknown; changes: string[] };
  tool_arg_coerced: { tool: string; coercions: ToolArgCoercion[] };
  tool_result: {
    tool: string;
    output: unknown;
    durationMs: number;
    outcome: ToolOutcome;
    /** The owner was asked and said no. A call is also "rejected" when nobody was there to ask. */
    declined?: true;
    id: string;
    outputTruncated?: true;
    outputShape?: unknown;
  };
  tool_rehearsal_mock: { tool: string; wouldHaveExecutedWith: unknown; reason: string; id: string };
  plan_deviation: { declaredTool: string; actualTool: string };
  fallback_advisor: FallbackRecommendation;
  plan: { items: PlanItem[] };
  plan_update: { index: number; status: string };
  progress: { summary: string; phase?: string; percentComplete?: number };
  status: { message: string };
  step_started: { stepId: string; stepName: string; stepIndex: number };
  cost_update: { costUsd: number };
  structured_output: { entityType: string; data: Record<string, unknown> };
  ui_panel: { panelType: string; inputId: string; props: Record<string, unknown>; blocking: boolean };
  ui_panel_resolved: { inputId: string; reason: 'timed_out' | 'aborted' };
  untraceable_identifiers: { count: number; samples: string[]; stepId?: string };
  urls_stripped: { count: number; samples: string[]; stepId?: string };
  run_started: { runId: string; playbookId: string; playbookName: string };
  run_completed_event: { runId: string; playbookName: string };
  user_steer_message: { content: string };
  step_signal: { signal: string; payload: Record<string, unknown>; stepId?: string };
  steer_injected: { content: string };
  prompt_cache_stability: {
    turn: number;
    stableChars: number;
    volatileChars: number;
    cacheablePortion: number;
    /** Both only from the second call of a conversation on. */
    stableHeadChanged?: boolean;
    toolsChanged?: boolean;
    /** "+name" for each added tool, then "-name" for each removed one. */
    toolsDelta?: string[];
  };
  compile_progress: { phase: string; message: string };
  propose_step_lint: { stepIndex: number; findings: unknown[] };
  playbook_auto_repaired: { fixes: unknown[] };
  browser_action: BrowserActionEvent;
  browser_view: BrowserViewEvent;
  browser_download: BrowserDownloadEvent;
  followup_suggestions: { suggestions: string[] };
  chat_message_queued: { messageId: string; content: string };
  /** A message was stored outside any turn; an open chat reads its messages again. */
  chat_message_appended: { sessionId: string };
  chat_named: { title: string };
  error: { error: string };
  complete: {
    content: string;
    tokenUsage: { input: number; output: number };
    costUsd: number;
    capped?: true;
    /** The answer is unfinished: the owner stopped it, or Tavrin was closed. */
    stopped?: true;
    coverageReport?: unknown;
  };
  run_completed: Record<string, unknown>;
  run_failed: Record<string, unknown>;
  run_cancelled: Record<string, unknown>;
  run_paused: Record<string, unknown>;
  step_retry: Record<string, unknown>;
  awaiting_input: Record<string, unknown>;
  contract_enforced: Record<string, unknown>;
}

export type AgentEventType = keyof EventFields;

/** What an agent's turn, and the run that it belongs to, report while they work. */
export type AgentEvent = { [Type in AgentEventType]: { type: Type } & EventFields[Type] }[AgentEventType];

export type AgentEventOf<Type extends AgentEventType> = { type: Type } & EventFields[Type];

/** Events that go out on the channel only and are never saved with an answer. */
const channelOnly: ReadonlySet<string> = new Set<AgentEventType>([
  'token',
  'thinking',
  'tools_activated',
  'required_tool_unavailable',
  'ui_panel_resolved',
  'followup_suggestions',
  'chat_message_queued',
  'chat_message_appended',
  'chat_named',
  'error',
]);

export const isTracedEvent = (event: { type: string }): boolean => !channelOnly.has(event.type);

export const chatChannel = (sessionId: string) => `chat:${sessionId}` as const;
export const runChannel = (runId: string) => `run:${runId}` as const;
