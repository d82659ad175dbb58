/*
 * Turns requests and conversation entries into the rows of a room's timeline. A request yields the
 * owner's words, then the follow-ups, then the reply; an entry yields a receipt, a message or a
 * reply, according to its role and source. Replies themselves are left to RoomRunReply and
 * LegacyReply.
 */
import { Check, ReceiptText } from 'lucide-react';
import { memo } from 'react';
import { ChatMessage } from '#renderer/chat/thread/ChatMessage.tsx';
import {
  roomRequestDisplayText,
  type ProgramRoomRequest,
  type RoomConversationEntry,
} from '#shared/rooms/index.ts';
import type { RowHost } from './RoomReply.tsx';
import { LegacyReply, RoomRunReply } from './RoomRunReply.tsx';

interface Said {
  id: string;
  content: string;
  at: string;
}

/** What the owner asks begins a new section. */
const RoomUserMessage = ({ id, content, at }: Said) => (
  <div data-asked className="mt-2 border-t border-line pt-1.5">
    <ChatMessage variant="room" message={{ id, role: 'user', content, timestamp: at }} />
  </div>
);

const Receipt = ({ text, icon: Icon = Check }: { text: string; icon?: typeof Check }) => (
  <p className="flex gap-3 py-1.5 pr-6 pl-5 text-ui text-ink-2">
    <span className="grid h-5 w-7 shrink-0 place-items-center">
      <Icon className="size-3.5!" />
    </span>
    <span className="min-w-0 wrap-anywhere">{text}</span>
  </p>
);

/**
 * A text made for display wins; otherwise the objective is turned into one.
 */
const roomRequestShownText = ({ displayText, objective }: ProgramRoomRequest): string =>
  displayText ?? roomRequestDisplayText(objective);

/** The owner's side of a request, unless the room has begun it itself. */
function Asked({ request }: { request: ProgramRoomRequest }) {
  const { id, setupEvent, background, requester, unasked, target, acceptedAt } = request;
  // These have no words of the owner to show. This test comes first, so that an unasked background
  // request leaves no receipt either.
  if (background || requester.kind === 'responsibility' || setupEvent === 'open') return null;
  if (unasked) return target && <Receipt icon={ReceiptText} text={target.title} />;
  const text = roomRequestShownText(request);
  // A setup step is confirmed with a receipt and opens no new section; an ordinary request does.
  return setupEvent ? <Receipt text={text} /> : <RoomUserMessage id={id} content={text} at={acceptedAt} />;
}

/** A request with its reply, and what the owner has added while it was worked on. */
export const RoomRequestRows = memo(function RoomRequestRows(props: {
  /**
   * memo compares props shallowly: a host that is built anew on each render would redraw all these
   * rows.
   */
  host: RowHost;
  request: ProgramRoomRequest;
  /** Another row of the timeline says what came of it. */
  isTold?: boolean;
}) {
  const { host, request, isTold = false } = props;
  return (
    <>
      <Asked request={request} />
      <Followups request={request} />
      {!isTold && <RoomRunReply host={host} request={request} />}
    </>
  );
});

/**
 * Queued follow-ups are marked as such, and those in the state needs_attention are shown as not
 * sent. A request without follow-ups draws nothing.
 */
const Followups = ({ request }: { request: ProgramRoomRequest }) =>
  request.followups?.map(({ clientRequestId: id, content, at, state }) => (
    <ChatMessage
      key={id}
      variant="room"
      queued={state === 'queued'}
      message={{ id, role: 'user', content, timestamp: at, notSent: state === 'needs_attention' }}
    />
  ));

export const RoomConversationMessage = memo(function RoomConversationMessage(props: {
  host: RowHost;
  entry: RoomConversationEntry;
}) {
  const { host, entry } = props;
  const { id, role, content, at, source, request } = entry;
  // Other system entries, the event "open" among them, fall through to the next branch, which
  // shows their content unchanged.
  if (role === 'system' && request?.setupEvent && request.setupEvent !== 'open')
    return <Receipt text={content} />;
  if (role !== 'assistant') {
    return (
      <RoomUserMessage
        {...{ id, at }}
        content={role === 'user' ? roomRequestDisplayText(content) : content}
      />
    );
  }
  // Without its request a reply can't be followed live, so it is drawn from what was saved.
  if (source.kind !== 'room_run_output' || !request) return <LegacyReply {...props} />;
  return (
    <>
      <Followups request={request} />
      <RoomRunReply host={host} request={request} />
    </>
  );
});
