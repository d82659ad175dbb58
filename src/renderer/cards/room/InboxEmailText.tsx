import type { ReactNode } from 'react';
import type { RoomResult } from '#shared/rooms/index.ts';
import { EmailHeader, emailTime } from '../email/EmailHeader.tsx';
import { EmailTextFold } from '../email/EmailTextFold.tsx';

/** The words of a source without its markup. A parsed document runs no script and loads nothing. */
export function readableSource(text: string): string {
  if (!/<[a-z][^<>]*>/i.test(text)) return text;
  // An address in angle brackets is no tag, and the parser would swallow it.
  const escaped = text.replace(/<([^<>\s@]+@[^<>\s]+)>/g, '&lt;$1&gt;');
  const { body } = new DOMParser().parseFromString(escaped, 'text/html');
  for (const unread of body.querySelectorAll('script, style')) unread.remove();
  const lines = body.textContent.split('\n').map((line) => line.trimEnd());
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function senderOf({ gmail, source }: RoomResult): string | undefined {
  const { fromName, fromAddress } = gmail?.facts ?? {};
  if (fromName && fromAddress) return `${fromName} <${fromAddress}>`;
  return fromAddress || gmail?.recipient || (source.kind === 'provided' ? source.label : undefined);
}

interface InboxEmailTextProps {
  result: RoomResult;
  text: string;
  renderBody?: (text: string) => ReactNode;
  onOpenGmail?: () => void;
}

/** What a card came from, under its sender and time. */
export function InboxEmailText({ result, text, renderBody, onOpenGmail }: InboxEmailTextProps) {
  if (!text.trim() && !renderBody) return null;
  const date = result.gmail?.date;
  return (
    <div className="border-l-2 border-line pl-3">
      <EmailHeader sender={senderOf(result)} time={emailTime(date) || date} onOpenGmail={onOpenGmail} />
      {renderBody ? renderBody(text) : <EmailTextFold text={text} />}
    </div>
  );
}
