/*
 * Draws one reply of the room with its speaker, text, reasoning and follow-on actions, both while
 * it is written and afterwards. Saved events are flattened into one turn and become a trace state;
 * a live trace, if given, takes precedence over it. That state feeds the insights provider, while
 * the message body gets the live trace or the state that readReply derives. ReplyInsights sits
 * inside the provider and hands the reasoning button back to the row, which places it according to
 * the stage of the reply.
 */
import { Brain } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { useInsightsContext } from '#renderer/chat/insights/insightsContext.ts';
import { InsightsPanel } from '#renderer/chat/insights/InsightsPanel.tsx';
import { InsightsProvider } from '#renderer/chat/insights/InsightsProvider.tsx';
import { CitationProvider } from '#renderer/chat/markdown/CitationProvider.tsx';
import { initialTraceState, type ActivityState } from '#renderer/chat/model/activity/activityState.ts';
import { executionTraceToEvents } from '#renderer/chat/model/activity/traceEvents.ts';
import { reduceTraceEvents } from '#renderer/chat/model/activity/traceReducer.ts';
import { traceStateOf } from '#renderer/chat/session/sessionMessages.ts';
import { readReply } from '#renderer/chat/thread/readReply.ts';
import { ReplyExtras } from '#renderer/chat/thread/ReplyExtras.tsx';
import { StreamingMessage } from '#renderer/chat/thread/StreamingMessage.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { isRecord } from '#shared/isRecord.ts';
import {
  personaForAgent,
  type AgentRuntimeSnapshot,
  type ProgramDefinition,
  type RoomConversationSource,
} from '#shared/rooms/index.ts';
import { PersonaTile } from './PersonaTile.tsx';
import { RoomRow } from './RoomRow.tsx';
import { SaveAsWorkflowMessageAction } from './SaveAsWorkflowMessageAction.tsx';

/** Where a conversation is shown. */
export interface RowHost {
  program: ProgramDefinition;
  workspaceId: string;
  /**
   * Gets the next step that the owner has clicked below a reply.
   */
  onSuggestion: (text: string) => void;
  /** Without it, a document opens on its own page. */
  onOpenArtifact?: (artifactId: string) => void;
}

interface RoomReplyProps {
  host: RowHost;
  id: string;
  source: RoomConversationSource;
  content: string;
  at: string;
  /**
   * Its actor decides the name and the tile. Without it, and so without a persona, the reply is
   * signed as the legacy assistant.
   */
  execution: AgentRuntimeSnapshot | null | undefined;
  /**
   * Opens feedback and saving as a workflow. A reply that has merely ended may still have false
   * here.
   */
  completed: boolean;
  /** The events that were saved with it. */
  log: unknown[] | undefined;
  /** Given while it is being written. */
  liveTrace?: ActivityState;
  /** It waits for the owner, so a call without a result has not failed. */
  isWaiting?: boolean;
  /**
   * Shown once the reply is neither live nor waiting, and has text or narration.
   */
  nextSteps?: string[];
  /** What it made, and how it stands. */
  children?: ReactNode;
}

/** A reply is told as one turn, however many steps its run had. */
export const asOneTurn = (log: unknown[]) =>
  log
    .map((entry) => (isRecord(entry) && entry.type === 'agent_event' ? entry.event : entry))
    .filter((event) => isRecord(event) && event.type !== 'step_started');

function useReplyPersona(
  { program, workspaceId }: RowHost,
  actor: AgentRuntimeSnapshot['actor'] | undefined,
) {
  // Each reply in the timeline asks this. Without the option, rows that mount later would fetch
  // stale data again.
  const { data } = api.programs.machinery.useQuery(
    { workspaceId, programId: program.id },
    { refetchOnMount: false },
  );
  return actor && personaForAgent(actor, program, data?.personas);
}

/** What the room answers, while it is written and after that. */
export function RoomReply(props: RoomReplyProps) {
  const { host, id, source, content, at, execution, completed, log, liveTrace, nextSteps, children } = props;
  const { program, workspaceId } = host;
  const actor = execution?.actor;
  const persona = useReplyPersona(host, actor);
  // The persona's name comes first, then the one recorded with the run.
  const name = persona?.name ?? actor?.name ?? 'Room assistant (legacy)';
  // Remembered because asOneTurn builds a new array each time, which would make the memo below run
  // on every render.
  const executionTrace = useMemo(() => log && asOneTurn(log), [log]);
  const message = { id, role: 'assistant' as const, content, timestamp: at, executionTrace };
  // A waiting run is reduced straight from its events. For other replies this stays undefined, and
  // traceStateOf supplies the state.
  const waiting = useMemo(
    () =>
      props.isWaiting && executionTrace
        ? reduceTraceEvents(executionTraceToEvents(executionTrace))
        : undefined,
    [props.isWaiting, executionTrace],
  );
  const saved = waiting ?? traceStateOf(message);
  const trace = liveTrace ?? saved ?? initialTraceState;
  const isLive = liveTrace !== undefined;
  const isNewStretch = content !== '' && trace.narration.at(-1)?.kind === 'prose';
  // Narration alone counts as a reply, so a run that left steps but no closing text still gets its
  // extras.
  const hasReply = content !== '' || trace.narration.length > 0;
  // The question that it waits with has a row of its own.
  if (props.isWaiting && !hasReply && !children) return null;
  // While live, the message carries no trace state of its own; the provider gets the running one
  // through liveTraceState. Otherwise both hold the same state.
  return (
    <InsightsProvider
      messages={[{ id, role: 'assistant', traceState: isLive ? undefined : trace }]}
      liveTraceState={trace}
      isStreaming={isLive}
      keyboardShortcut={false}
    >
      <RoomRow
        speaker={name}
        at={at}
        aria-busy={isLive}
        tile={
          persona ? (
            <PersonaTile personas={program.personas} name={persona.name} />
          ) : (
            <AgentAvatar avatar={actor?.avatar ?? ''} name={name} decorative />
          )
        }
      >
        <ReplyInsights id={id}>
          {(reasoning) => (
            <>
              <StreamingMessage
                traceState={liveTrace ?? readReply(message, saved).traceState ?? initialTraceState}
                streamingText={isLive ? `${isNewStretch ? '\n\n' : ''}${content}` : ''}
                streamLive={isLive}
                isFinished={!isLive}
                programId={program.id}
              />
              {!isLive && !props.isWaiting && hasReply ? (
                <ReplyExtras
                  message={message}
                  roomSource={{ workspaceId, programId: program.id, source }}
                  hideFeedback={!completed}
                  suggestions={nextSteps}
                  onSuggestionClick={host.onSuggestion}
                  actions={children}
                  footerActions={
                    <>
                      {reasoning}
                      {completed && (
                        <SaveAsWorkflowMessageAction {...{ workspaceId, source }} programId={program.id} />
                      )}
                    </>
                  }
                />
              ) : (
                <div className="flex items-end justify-between gap-2">
                  <div className="min-w-0">{children}</div>
                  {reasoning}
                </div>
              )}
            </>
          )}
        </ReplyInsights>
      </RoomRow>
    </InsightsProvider>
  );
}

/**
 * A component of its own because useInsightsContext must be called below the InsightsProvider that
 * RoomReply renders. The child is a function, so that the reasoning button can go into the footer
 * of a finished reply or beside the notes of one that is live or waiting.
 */
function ReplyInsights({ id, children }: { id: string; children: (reasoning: ReactNode) => ReactNode }) {
  // Both openings pass the id of this reply, which is also the id of the provider's one message.
  const { panelCitations, openTab } = useInsightsContext();
  return (
    <CitationProvider citations={panelCitations} onCitationClick={() => openTab('citations', id)}>
      {children(<IconButton icon={Brain} label="Reasoning" onClick={() => openTab('plan', id)} />)}
      <InsightsPanel variant="sheet" contextTokens={0} contextBudget={0} />
    </CitationProvider>
  );
}
