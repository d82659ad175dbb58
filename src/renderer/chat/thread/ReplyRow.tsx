import { memo, type ReactNode } from 'react';
import { createStore, useStore, type StoreApi } from 'zustand';
import { cn } from '#renderer/ui/cn.ts';
import { useDay } from '#renderer/ui/useMinute.ts';
import { CitationProvider } from '../markdown/CitationProvider.tsx';
import { waitKindOf } from '#shared/schemas/chatStream.ts';
import { initialTraceState } from '../model/activity/activityState.ts';
import { extractCitationsFromTrace } from '../model/output/citations.ts';
import { initialLiveTurn, type LiveTurn } from '../session/liveTurn.ts';
import { traceStateOf, type SessionMessage } from '../session/sessionMessages.ts';
import type { ChatAgent } from '../session/useAgentChoice.ts';
import { ChatRow } from './ChatRow.tsx';
import { AgentFace, useAssistantPersona } from './Faces.tsx';
import { formatMessageTime } from './formatMessageTime.ts';
import { readReply } from './readReply.ts';
import { ReplyExtras, type ReplyExtrasProps } from './ReplyExtras.tsx';
import { StreamingMessage } from './StreamingMessage.tsx';

export type MessageVariant = 'home' | 'room';

/** A reply that is still coming. */
export interface ComingReply {
  store: StoreApi<LiveTurn>;
  /** Nothing holds it up. */
  isLive: boolean;
  isRouting: boolean;
  thinkingPhase: string | null;
  /** Who was chosen for it. */
  agentName: string | null;
  /** What it asks the owner. */
  panel: ReactNode;
}

export interface ReplyRowProps extends ReplyExtrasProps {
  variant?: MessageVariant;
  /** Who wrote it; the built-in assistant when it is left out. */
  agent?: ChatAgent;
  /** In place of what the message holds. */
  coming?: ComingReply;

  /** In rooms: who speaks and when, in place of the agent. */
  speaker?: { name: string; time?: string };
  avatarOverride?: ReactNode;
  /** More of it is coming into the message itself. */
  isStreaming?: boolean;
}

/**
 * A reply, while it comes and after that. In a conversation it is the same row all along: its text is not drawn
 * anew once it is saved, and what the owner has opened in it stays open.
 */
export function ReplyRow({
  variant = 'home',
  agent,
  coming,
  speaker,
  avatarOverride,
  isStreaming = false,
  ...extras
}: ReplyRowProps) {
  useDay();
  const { message } = extras;
  const assistant = useAssistantPersona();
  const { name, avatar } = agent ?? assistant;
  const trace = traceStateOf(message) ?? initialTraceState;
  return (
    <ChatRow
      avatar={avatarOverride ?? <AgentFace {...{ agent, name, avatar }} />}
      name={speaker?.name ?? (coming?.isRouting ? '' : (coming?.agentName ?? name))}
      time={speaker?.time ?? formatMessageTime(message.timestamp)}
      // What an agent asks may take the whole width; what it says may not.
      className="grid-cols-[1.75rem_minmax(0,1fr)]"
    >
      <div className={cn(variant === 'home' && 'max-w-[44rem]')}>
        <CitationProvider citations={extractCitationsFromTrace(trace)}>
          <ReplyText message={message} coming={coming} />
          {!coming && !isStreaming && <ReplyExtras {...extras} />}
        </CitationProvider>
      </div>
      {coming?.panel}
    </ChatRow>
  );
}

interface ReplyTextProps {
  message: Omit<SessionMessage, 'key'>;
  coming: ComingReply | undefined;
}

/** For replies that are whole. */
const nothingLive = createStore(() => initialLiveTurn);

/** All that is drawn again with every frame of a reply. A coming one and a saved one are drawn by the same parts. */
const ReplyText = memo(function ReplyText({ message, coming }: ReplyTextProps) {
  const store = coming?.store ?? nothingLive;
  const liveTrace = useStore(store, (turn) => turn.traceState);
  const streamingText = useStore(store, (turn) => turn.streamingText);
  const waitsFor = useStore(store, ({ gatePanel }) =>
    gatePanel ? waitKindOf(gatePanel.panelType) : undefined,
  );
  const told = coming ? liveTrace : readReply(message, traceStateOf(message)).traceState;
  const traceState = told ?? initialTraceState;
  // What was told before is a finished stretch of its own.
  const isNewStretch = streamingText !== '' && traceState.narration.at(-1)?.kind === 'prose';
  return (
    <>
      <StreamingMessage
        traceState={traceState}
        streamingText={isNewStretch ? `\n\n${streamingText}` : streamingText}
        streamLive={coming?.isLive ?? false}
        waitsFor={waitsFor}
        agentRouting={coming?.isRouting}
        thinkingPhase={coming?.thinkingPhase}
        isFinished={!coming}
      />
      {coming && <StatusTraceRail messages={traceState.statusMessages} />}
    </>
  );
});

/** What a run says of itself, line by line. */
export function StatusTraceRail({ messages }: { messages: readonly string[] }) {
  if (messages.length === 0) return null;
  return (
    <ul aria-label="Run status" aria-live="polite" className="my-1 space-y-0.5 text-small text-ink-3">
      {messages.map((message, index) => (
        <li
          // A line can come twice.
          // eslint-disable-next-line react/no-array-index-key
          key={`${index}:${message.slice(0, 48)}`}
          className={cn(message.startsWith('[Compile ·') && 'ml-1 border-l border-line-2 pl-2.5')}
        >
          {message}
        </li>
      ))}
    </ul>
  );
}
