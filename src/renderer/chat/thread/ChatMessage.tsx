import { Clock, X } from 'lucide-react';
import { memo } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { useDay } from '#renderer/ui/useMinute.ts';
import { readTestActivity } from '../extras/testActivity.ts';
import { TestActivityRow } from '../extras/TestActivityRow.tsx';
import { ChatRow } from './ChatRow.tsx';
import { OwnerFace } from './Faces.tsx';
import { formatMessageTime } from './formatMessageTime.ts';
import { ReplyRow, type ReplyRowProps } from './ReplyRow.tsx';

interface ChatMessageProps extends ReplyRowProps {
  /** Waits until the running turn reads it. */
  queued?: boolean;
}

/** A long text stands as it is; only a request is set as one. */
const MAX_REQUEST_CHARS = 400;

/** One message of a conversation. */
export const ChatMessage = memo(function ChatMessage(props: ChatMessageProps) {
  useDay();
  const { message, speaker, avatarOverride, queued = false } = props;
  switch (message.role) {
    case 'user':
      return (
        <ChatRow
          avatar={avatarOverride ?? <OwnerFace />}
          name={speaker?.name ?? 'You'}
          time={speaker?.time ?? formatMessageTime(message.timestamp)}
          className={cn((queued || message.notSent) && 'text-ink-2')}
        >
          <p
            className={cn(
              'wrap-anywhere whitespace-pre-wrap',
              message.content.length <= MAX_REQUEST_CHARS && 'text-title font-medium',
            )}
          >
            {message.content}
          </p>
          {message.notSent && (
            <Pill tone="failed" className="mt-1">
              <X />
              Not sent
            </Pill>
          )}
          {queued && !message.notSent && (
            <Pill className="mt-1">
              <Clock />
              Queued
            </Pill>
          )}
        </ChatRow>
      );
    case 'assistant':
      return <ReplyRow {...props} />;
    case 'system': {
      const activity = readTestActivity(message.content);
      return (
        <ChatRow avatar={<span />}>
          {activity ? (
            <TestActivityRow activity={activity} timestamp={message.timestamp} />
          ) : (
            <p className="text-ui whitespace-pre-wrap text-ink-2">{withBold(message.content)}</p>
          )}
        </ChatRow>
      );
    }
  }
});

/** A notice names a button in bold. It may quote a stranger, so nothing else of markdown is drawn. */
const withBold = (text: string) =>
  // eslint-disable-next-line react/no-array-index-key -- a piece has nothing but its place
  text.split(/\*\*(.+?)\*\*/).map((piece, at) => (at % 2 === 1 ? <b key={at}>{piece}</b> : piece));
