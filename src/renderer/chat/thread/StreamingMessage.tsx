/*
 * Puts together the narrated body of a reply, a notice while its agent is being chosen, an
 * optional bar for context usage and a running clock. ReplyRow uses it for saved replies as well,
 * with isFinished set and streamLive false, which switches the narration to its finished mode and
 * leaves the clock out.
 */
import { Sparkles } from 'lucide-react';
import type { WaitKind } from '#shared/schemas/chatStream.ts';
import { ContextUsageBar } from '../insights/ContextLoadedCard.tsx';
import type { ActivityState } from '../model/activity/activityState.ts';
import { NarratedStream } from './NarratedStream.tsx';
import { ReplyClock } from './ReplyClock.tsx';

interface StreamingMessageProps {
  traceState: ActivityState;
  expandReasoning?: boolean;
  streamingText: string;
  /** The model is at it. */
  streamLive: boolean;
  waitsFor?: WaitKind;
  /** The agent that will answer is being chosen. */
  agentRouting?: boolean;
  thinkingPhase?: string | null;
  contextTokens?: number;
  contextBudget?: number;
  optimisticGreeting?: string;
  programId?: string;
  /** Nothing more comes. */
  isFinished?: boolean;
}

/**
 * A phase that is not listed is shown as “Thinking…”. With no phase, no thinkingLabel is passed on
 * at all.
 */
const PHASES = new Map([['loading_tools', 'Getting the tools ready…']]);

/** A reply while it comes. */
export function StreamingMessage({
  traceState,
  expandReasoning,
  streamingText,
  streamLive,
  waitsFor,
  agentRouting = false,
  thinkingPhase,
  contextTokens,
  contextBudget,
  optimisticGreeting,
  programId,
  isFinished = false,
}: StreamingMessageProps) {
  // Stays true when routing hands over to streaming, so ReplyClock remains mounted and keeps its
  // start. If both are false for a render, it unmounts and the next one begins at 0:00.
  const isActive = agentRouting || streamLive;
  // Compares with undefined so that a count of zero still shows: 0 of 8000 draws the bar, 500 of 0
  // does not.
  const hasUsage = contextTokens !== undefined && contextBudget !== undefined && contextBudget > 0;
  return (
    <>
      {agentRouting && !streamLive && (
        <p role="status" className="flex min-h-6 items-center gap-2 text-ui text-ink-2">
          <Sparkles className="size-3.5!" />
          Picking the best agent…
        </p>
      )}
      <NarratedStream
        mode={isFinished ? 'finished' : 'live'}
        {...{ traceState, expandReasoning, streamingText, waitsFor, optimisticGreeting, programId }}
        isStreaming={streamLive}
        {...(thinkingPhase && { thinkingLabel: PHASES.get(thinkingPhase) ?? 'Thinking…' })}
      />
      {hasUsage && (
        <div className="mt-2 border-t border-line pt-2">
          <ContextUsageBar tokenCount={contextTokens} budget={contextBudget} />
        </div>
      )}
      {/* Counts from the choice of the agent on, and anew for the next reply. */}
      {isActive && <ReplyClock />}
    </>
  );
}
