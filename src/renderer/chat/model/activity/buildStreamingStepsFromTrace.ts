/*
 * Flattens the activity of a reply in progress into one list: context, tool calls, runs, status
 * messages, then the text so far. The order is by kind, not by time, and empty context or text
 * adds no entry. Only calls held outside the plan are read.
 */
import type { LoadedContextItem } from '#shared/schemas/agentEvent.ts';
import type { ActivityState, RunStep, ToolCallStatus } from './activityState.ts';

/**
 * Told apart by type. A run entry carries RunStep's own status, which knows only running and done,
 * unlike a tool's four.
 */
type StreamingStep =
  | { type: 'context'; items: LoadedContextItem[] }
  | {
      type: 'tool';
      name: string;
      input?: unknown;
      result?: unknown;
      status: ToolCallStatus;
      errorMessage?: string;
      entityName?: string;
    }
  | ({ type: 'run' } & RunStep)
  | { type: 'status'; message: string }
  | { type: 'text'; content: string };

/** What a reply that is still coming has done so far, kind by kind. */
export const buildStreamingStepsFromTrace = (
  { contextItems, toolCalls, runSteps, statusMessages }: ActivityState,
  streamingText: string,
): StreamingStep[] => [
  ...(contextItems.length > 0 ? [{ type: 'context' as const, items: contextItems }] : []),
  ...toolCalls.map(({ tool, input, result, status, errorMessage, entityName }) => ({
    type: 'tool' as const,
    name: tool,
    input,
    result,
    status,
    errorMessage,
    entityName,
  })),
  ...runSteps.map((run) => ({ type: 'run' as const, ...run })),
  ...statusMessages.map((message) => ({ type: 'status' as const, message })),
  ...(streamingText === '' ? [] : [{ type: 'text' as const, content: streamingText }]),
];
