import type { AgentTask, RoomScope } from '#main/contracts/agents.ts';
import { service } from '#main/contracts/service.ts';
import type { FallbackRecommendation } from '#shared/schemas/fallbackRecommendation.ts';

/** What turns use of areas above them. While nothing provides one, turns do without it. */

export interface RequiredTool {
  stepId: string;
  toolName: string;
  connectionId: string;
  kind: 'mcp' | 'builtin';
}

/** The sessions in which playbooks are written. */
export interface AuthoringTurns {
  /** One entry for each compiled step with a tool. */
  deriveRequiredToolManifest(authoringSessionId: string): RequiredTool[];
  /** The workspace's flag `authoring.single_bus`; undefined for a session that does not exist. */
  hasSingleBus(authoringSessionId: string): boolean | undefined;
  recordAndPublish(authoringSessionId: string, type: 'chat_message', payload: Record<string, unknown>): void;
  /** Steps of the session that are not demoted. */
  countDraftedSteps(authoringSessionId: string): number;
  recordDraftAttempt(attempt: {
    authoringSessionId: string;
    runId: string | undefined;
    /** The planner's finalizing call succeeded in this turn. */
    finalized: boolean;
    stepCount: number;
  }): void;
}

export const authoringTurns = service<AuthoringTurns>('the writing of playbooks');

export interface DispatchObservation {
  after(meta: Record<string, unknown>): void;
  error(meta: Record<string, unknown>): void;
}

/** Those who watch every tool call from outside the turn. They never fail it. */
export interface LifecycleObservers {
  observeBefore(context: {
    kind: 'tool_dispatch';
    workspaceId: string;
    runId?: string | undefined;
    callId: string;
    meta: Record<string, unknown>;
  }): DispatchObservation;
}

export const lifecycleObservers = service<LifecycleObservers>('the observers of tool calls');

/** Chats that belong to the rooms of programs. */
export interface RoomChats {
  /** Null when the room of the workspace has no such request. */
  findRequest(workspaceId: string, roomId: string, requestId: string): { runId: string | null } | null;
  /** The chats that the workspace's rooms hold their conversations in. */
  roomSessionIds(workspaceId: string): ReadonlySet<string>;
  /** The title under which a direct conversation with an agent is listed. */
  directSessionHomeTitles(
    workspaceId: string,
  ): (session: { title: string; agentId: string | null }) => string;
}

export const roomChats = service<RoomChats>('the chats of rooms');

/** What is learned from a chat once its turn is over. */
export interface ChatLearnings {
  /** From the connection tools that the turn has called. */
  extractMcpLearnings(turn: { source: 'chat'; sessionId: string; workspaceId: string }): Promise<void>;
  /** From the report of a research turn on the sources that it used. */
  extractSourceLearnings(turn: { workspaceId: string; report: unknown }): Promise<void>;
}

export const chatLearnings = service<ChatLearnings>('learning from chats');

/** The long-term memory and the knowledge base that conversations feed. */
export interface ConversationKnowledge {
  /** `deduped`: the same text had been captured before, and nothing was written. */
  captureSource(source: {
    workspaceId: string;
    kind: 'chat_exchange';
    content: string;
    metadata: Record<string, unknown>;
  }): Promise<{ sourceId: string; deduped: boolean }>;
  /** One model call. Writes the claims that it finds under the source. */
  extractClaims(source: {
    workspaceId: string;
    sourceId: string;
    sourceKind: 'chat_exchange';
    content: string;
  }): Promise<void>;
  /** Distils the workspace's memories when enough of them have gathered. */
  maybeDistill(workspaceId: string): Promise<void>;
  appendEpisodic(workspaceId: string, text: string, source: string, time: string): void;
}

export const conversationKnowledge = service<ConversationKnowledge>('the knowledge base');

/** Who is looking at a chat: its questions are answered by themselves while nobody is. */
export interface SessionWatchers {
  /** Answers what ends the watch. */
  watch(sessionId: string): () => void;
}

export const sessionWatchers = service<SessionWatchers>('the record of open chats');

export interface AdvisorRequest {
  workspaceId: string;
  stepGoal: string;
  failedTool: string;
  errorMessage: string;
  toolsTriedThisStep: string[];
  availableTools: { name: string; description: string }[];
  reason: string;
}

type Recommendation = Pick<
  FallbackRecommendation,
  'recommendation' | 'suggestedTool' | 'suggestedActivation'
>;

export interface StrategyOutcome {
  outcome: 'still_failing' | 'escalated';
  reason?: string;
}

/** What to do when a tool keeps failing. */
export interface ToolRepair {
  /** Chooses how to go on after the failure; what it has to say to the model goes through `pushNotice`. */
  repairToolFailure(failure: {
    task: AgentTask;
    failedTool: string;
    errorMessage: string;
    unattended: boolean;
    pushNotice: (text: string) => void;
    /** Plans the step anew. */
    advisor: () => Promise<StrategyOutcome>;
  }): Promise<void>;
  /** Null without a model, without budget and when nothing helps. */
  suggestFallback(request: AdvisorRequest, signal: AbortSignal): Promise<Recommendation | null>;
}

export const toolRepair = service<ToolRepair>('the repair of failed steps');

/** How a room goes through its sources: a limited number of items at a time. */
export interface ProgramWork {
  enforceProgramWorkSourceLimit(call: {
    workspaceId: string;
    agentId: string;
    toolName: string;
    args: Record<string, unknown>;
    /** The message of the turn. */
    request: string;
    roomScope?: RoomScope | undefined;
  }): { args: Record<string, unknown>; changed: boolean; limit?: number };
  /** Whether the session is still being worked on, and by this task. Fails when there is none. */
  isProcessingFor(workspaceId: string, workSessionId: string, task: AgentTask): boolean;
  processingProgramWorkSessionForRun(workspaceId: string, runId: string): string | null;
}

export const programWork = service<ProgramWork>('the work on sources');
