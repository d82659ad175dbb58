import { memo, useMemo } from 'react';
import { MarkdownContent } from '../markdown/MarkdownContent.tsx';
import type { WaitKind } from '#shared/schemas/chatStream.ts';
import { BrowserSessionRow } from '../browser/BrowserSessionRow.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import type { ActivityState } from '../model/activity/activityState.ts';
import { openBrowserRunIndex } from '../model/activity/browserRuns.ts';
import { collectToolCalls } from '../model/activity/toolCalls.ts';
import {
  renderNarration,
  splitFinishedNarration,
  type NarrationPiece,
} from '../model/narration/renderNarration.ts';
import { SUPPRESSED_TOOLS } from '../model/narration/toolWords.ts';
import { ActionLine } from './ActionLine.tsx';
import { ReasoningBlockView } from './ReasoningBlockView.tsx';
import { WorkingIndicator } from './WorkingIndicator.tsx';
import './narration.css';

interface NarratedStreamProps {
  traceState: ActivityState;
  /** Reasoning stays open once it is complete. */
  expandReasoning?: boolean;
  streamingText?: string;
  isStreaming?: boolean;
  /** What the reply has stopped for. */
  waitsFor?: WaitKind;
  /** A finished reply folds long work away, before what it says. */
  mode: 'live' | 'finished';
  /** What the agent is at before there is anything else to tell. */
  thinkingLabel?: string;
  /** Said at once, while the reply's own first words are still to come. */
  optimisticGreeting?: string;
  programId?: string;
  messageId?: string;
}

/** More than these are a list that nobody reads before the answer. */
const MAX_OPEN_STEPS = 6;
const WAITING = ['Thinking…', 'Working on it…', 'Still working…'];

/** A reply as it came about: what was said and what was done, in the order in which it happened. */
export function NarratedStream({
  traceState,
  expandReasoning = false,
  streamingText = '',
  isStreaming = false,
  waitsFor,
  mode,
  thinkingLabel,
  optimisticGreeting,
  programId,
  messageId,
}: NarratedStreamProps) {
  const { narration, browser } = traceState;
  const calls = useMemo(() => collectToolCalls(traceState), [traceState]);
  const pieces = renderNarration(
    narration,
    calls,
    isStreaming,
    browser.runs.length > 0,
    streamingText,
  ).filter(isTold);

  const drawn = pieces.map((piece, index) => (
    <Piece
      // A reply only grows, so its pieces keep their places.
      // eslint-disable-next-line react/no-array-index-key
      key={index}
      {...{ piece, traceState, expandReasoning, isStreaming, waitsFor, programId, messageId }}
    />
  ));
  const { work } = splitFinishedNarration(pieces);
  const steps = work.filter(({ kind }) => kind === 'action' || kind === 'browser').length;
  // What the owner said in between, and its answers, are part of the conversation.
  const isFolded =
    mode === 'finished' && steps > MAX_OPEN_STEPS && work.every(({ kind }) => kind !== 'user_steer');
  const isWaiting = isStreaming && !isMoving(pieces.at(-1), streamingText, traceState);
  return (
    <div className="narration">
      {isFolded
        ? [
            <Disclosure key="work" label={`${steps} steps`} contentClassName="narration">
              {drawn.slice(0, work.length)}
            </Disclosure>,
            // With their own keys, so that folding the work away does not draw the answer anew.
            ...drawn.slice(work.length),
          ]
        : drawn}
      {isStreaming && pieces.length === 0 && optimisticGreeting && <p>{optimisticGreeting}</p>}
      {isWaiting && <WorkingIndicator phrases={thinkingLabel ? [thinkingLabel] : WAITING} />}
    </div>
  );
}

/** An agent's own bookkeeping shows in its plan, not here. */
const isTold = (piece: NarrationPiece): boolean =>
  piece.kind !== 'action' || !SUPPRESSED_TOOLS.has(piece.toolCall.tool);

/** Whether the end of a reply shows by itself that it goes on. */
function isMoving(
  last: NarrationPiece | undefined,
  streamingText: string,
  { reasoningBlocks }: ActivityState,
): boolean {
  switch (last?.kind) {
    case 'prose':
      return streamingText.trim() !== '';
    case 'reasoning':
      return reasoningBlocks[last.blockIndex]?.complete === false;
    case 'action': {
      const { toolCall } = last;
      const statuses = 'calls' in toolCall ? toolCall.calls : [toolCall];
      return statuses.some(({ status }) => status === 'requested' || status === 'running');
    }
    case 'browser':
      return true;
    case 'user_steer':
    case undefined:
      return false;
  }
}

interface PieceProps extends Pick<
  NarratedStreamProps,
  'traceState' | 'waitsFor' | 'programId' | 'messageId'
> {
  piece: NarrationPiece;
  expandReasoning: boolean;
  isStreaming: boolean;
}

function Piece({
  piece,
  traceState,
  expandReasoning,
  isStreaming,
  waitsFor,
  programId,
  messageId,
}: PieceProps) {
  switch (piece.kind) {
    case 'prose':
      return <Prose content={piece.content} live={piece.live} messageId={messageId} />;
    case 'user_steer':
      return (
        <p className="ml-auto w-fit max-w-[85%] rounded-3 rounded-br-[2px] bg-accent px-2.75 py-1.5 text-ui wrap-anywhere whitespace-pre-wrap text-accent-on">
          {piece.content}
        </p>
      );
    case 'reasoning': {
      const block = traceState.reasoningBlocks[piece.blockIndex];
      return block?.content.trim() ? (
        <div className="step">
          <ReasoningBlockView {...block} defaultExpanded={expandReasoning} />
        </div>
      ) : null;
    }
    case 'browser': {
      const run = traceState.browser.runs[piece.run];
      if (!run || run.actions.length + run.downloads.length === 0) return null;
      // Also while an approval waits: that is when the owner most wants to see the page.
      const isActive = isStreaming || waitsFor !== undefined;
      const isOpen = isActive && openBrowserRunIndex(traceState.narration) === piece.run;
      return (
        <div className="step">
          <BrowserSessionRow run={run} live={isOpen} programId={programId} />
        </div>
      );
    }
    case 'action':
      return (
        <div className="step">
          <ActionLine toolCall={piece.toolCall} waitsFor={waitsFor} />
        </div>
      );
  }
}

const Prose = memo(function Prose({
  content,
  live,
  messageId,
}: {
  content: string;
  live: boolean;
  messageId?: string;
}) {
  return (
    <MarkdownContent
      content={content}
      citationScopeId={messageId}
      className={live ? 'with-caret' : undefined}
    />
  );
});
