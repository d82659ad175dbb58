/*
 * Builds the context that a tool under test is called with, and records what the tool sends out
 * through it. `emit` and `takeUp` write into arrays that the returned context also exposes, so a
 * test can read them after the call.
 */
import type { CachedTool } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import type { InputGates } from '#main/contracts/inputGates.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { ToolExecutionContext } from './registry/toolDefinition.ts';

export interface TestToolContext extends ToolExecutionContext {
  /** Everything that went out to the turn's channel. */
  emitted: AgentEvent[];
  added: CachedTool[];
}

/** What a tool gets from a chat turn of the workspace "w". */
export function toolContext(task: Partial<AgentTask> = {}): TestToolContext {
  const emitted: AgentEvent[] = [];
  const added: CachedTool[] = [];
  return {
    workspaceId: 'w',
    task: { type: 'chat', workspaceId: 'w', agentId: 'agent', sessionId: 'chat', ...task },
    emit: (event) => emitted.push(event),
    trace: [],
    inputGate: {} as InputGates,
    onCall: [],
    // Takes up every tool it is offered and returns a new array, so a caller may change that list
    // without touching `added`.
    takeUp(_, tools) {
      added.push(...tools);
      return [...tools];
    },
    toolCallName: '',
    createdArtifacts: new Map(),
    verifierAttempts: new Map(),
    emitted,
    added,
  };
}
