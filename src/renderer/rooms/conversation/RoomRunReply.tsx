/*
 * Chooses how the reply to a request is shown: not at all, live from its run stream, or whole from
 * what was saved. Both visible ways end in RoomReply under the same row id and add their notes as
 * its children. A settled reply starts with the text in the request and is completed by a query; a
 * live one starts with the request's state and output, until a snapshot arrives and takes over.
 */
import { FileText } from 'lucide-react';
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { initialTraceState } from '#renderer/chat/model/activity/activityState.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import type { ProgramRoomRequest, RoomConversationEntry } from '#shared/rooms/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { isSettledRequest, isSilentRequest } from './requestStates.ts';
import { RoomReply, type RowHost } from './RoomReply.tsx';
import { roomRunReplyText, rootViewOf } from './runStream.ts';
import { useRoomRunStream } from './useRoomRunStream.ts';

/** A run that is cancelled saves its last words a moment after its end. */
const LAST_WORDS_MS = 4000;
/**
 * Polling ends by itself: three seconds after the end another read is due, at four or more none
 * is.
 */
const LAST_WORDS_POLL_MS = 1000;

interface RunReplyProps {
  host: RowHost;
  request: ProgramRoomRequest;
}

const Status = ({ children }: { children: ReactNode }) => (
  <p role="status" className="mt-1 text-ui text-ink-2">
    {children}
  </p>
);

/**
 * An empty, null or undefined text is returned as it is, and React draws nothing for it.
 */
const Alert = ({ text }: { text: string | null | undefined }) =>
  text && (
    <p role="alert" className="mt-1 text-ui wrap-anywhere text-failed-ink">
      {text}
    </p>
  );

/**
 * Names the reply both for the stream and for the query of saved replies, so the two must agree on
 * this shape.
 */
const sourceOf = ({ id, runId }: ProgramRoomRequest) => ({
  kind: 'room_run_output' as const,
  requestId: id,
  runId,
});

export function RoomRunReply({ host, request }: RunReplyProps) {
  // Called before the early returns, because a request changes from live to settled in the same
  // component and hooks must run in the same order on each render.
  const navigate = useNavigate();
  if (isSilentRequest(request)) return null;
  if (!isSettledRequest(request)) return <LiveRoomRunReply host={host} request={request} />;
  const { artifact, state, error } = request;
  const open = host.onOpenArtifact ?? ((id: string) => void navigate(`/artifacts/${id}`));
  // The request goes along because LegacyReply reads its state, kind and next steps. The time is
  // that of the end if known, which the short polling after a cancellation counts from.
  const entry = {
    id: `reply:${request.id}`,
    source: sourceOf(request),
    at: request.completedAt ?? request.acceptedAt,
    content: request.output ?? '',
    execution: request.execution ?? null,
    request,
  };
  return (
    <LegacyReply host={host} entry={entry}>
      {artifact && (
        <Button size="sm" className="mt-2 max-w-full" onClick={() => open(artifact.id)}>
          <FileText />
          <span className="truncate leading-normal">Open {artifact.title}</span>
        </Button>
      )}
      {state !== 'completed' && <Status>{state === 'cancelled' ? 'Cancelled' : 'Could not complete'}</Status>}
      <Alert text={error} />
    </LegacyReply>
  );
}

interface LegacyReplyProps {
  host: RowHost;
  entry: Pick<RoomConversationEntry, 'id' | 'source' | 'at' | 'content' | 'execution' | 'request'>;
  children?: ReactNode;
}

/** A reply that is whole. Its text is there at once; what led to it is read when the row is drawn. */
export function LegacyReply({ host, entry, children }: LegacyReplyProps) {
  const { id, source, at, request } = entry;
  const { data, error } = api.programs.roomConversationSource.useQuery(
    { workspaceId: host.workspaceId, programId: host.program.id, source },
    {
      // Gives false, and so no polling, unless the request was cancelled. A time that can't be
      // parsed gives NaN, which fails the comparison and stops it too.
      refetchInterval: () =>
        request?.state === 'cancelled' && Date.now() - Date.parse(at) < LAST_WORDS_MS && LAST_WORDS_POLL_MS,
    },
  );
  // False until the query has answered; next steps and the actions for completed work therefore
  // appear after the text.
  const completed = data?.completed ?? false;
  return (
    <RoomReply
      {...{ host, id, source, at }}
      // A turn of the interview is no work to learn from or to repeat.
      completed={completed && request?.kind !== 'setup'}
      content={data?.content ?? entry.content}
      execution={data?.execution ?? entry.execution}
      log={data?.trace}
      nextSteps={completed ? request?.nextSteps : undefined}
    >
      {children}
      <Alert text={error?.message} />
    </RoomReply>
  );
}

/**
 * The order decides when run and request disagree: "interrupted" with "paused" reads as paused.
 * Any other state counts as accepted.
 */
function restingText(states: readonly (string | undefined)[]): string {
  if (states.includes('paused')) return 'Paused';
  return states.includes('interrupted')
    ? 'Interrupted — recovery needs attention'
    : 'Accepted — waiting to run';
}

function LiveRoomRunReply({ host, request }: RunReplyProps) {
  const source = sourceOf(request);
  const stream = useRoomRunStream({ workspaceId: host.workspaceId, programId: host.program.id, ...source });
  const { snapshot } = stream;
  const root = rootViewOf(stream);
  const status = snapshot?.run.status;
  const isTerminal = status !== undefined && isFinalRunStatus(status);
  // Once a snapshot is there, its status decides alone; the request's state may lag behind it.
  const isActive = status ? status === 'running' || status === 'step_running' : request.state === 'working';
  // Here either side is enough: a run that awaits input or approval, or a request whose state
  // begins with "needs_".
  const waitsForOwner =
    status === 'awaiting_input' || status === 'awaiting_approval' || request.state.startsWith('needs_');
  const known = snapshot ? roomRunReplyText(stream) : (request.output ?? '');
  // With a root view, lost detail matters just while the run goes on. Without one, the snapshot
  // tells whether its replay was cut.
  const hasLostDetail = root ? root.truncated && !isTerminal : snapshot?.replayTruncated;
  // A stream error hides that of the run. The request's own error counts until the first snapshot,
  // and not after it, even if the run has none.
  const error = stream.error?.message ?? (snapshot ? snapshot.run.error : request.error);
  // Its card says when it goes on.
  const goesOn = request.stop?.goesOnAt !== undefined;
  // Decides whether a waiting reply gets children. With no note they are false, and RoomReply then
  // draws no row unless there is text or narration.
  const hasNote = hasLostDetail || stream.disconnected || Boolean(error);
  // An active run without a root view starts with an empty trace and no text, even if the request
  // already has output.
  return (
    <RoomReply
      {...{ host, source }}
      id={`reply:${request.id}`}
      content={isActive && !root ? '' : known}
      at={request.completedAt ?? request.acceptedAt}
      execution={snapshot?.source.execution ?? request.execution}
      completed={snapshot?.source.completed ?? false}
      log={snapshot?.source.trace}
      isWaiting={waitsForOwner}
      liveTrace={isActive ? (root?.trace ?? initialTraceState) : undefined}
    >
      {(!waitsForOwner || hasNote) && (
        <>
          {!isTerminal && !isActive && !waitsForOwner && !goesOn && (
            <Status>{restingText([status, request.state])}</Status>
          )}
          {hasLostDetail && <Status>Some live detail is unavailable. Saved results remain available.</Status>}
          {stream.disconnected && <Status>Reconnecting to this reply…</Status>}
          {!goesOn && <Alert text={error} />}
        </>
      )}
    </RoomReply>
  );
}
