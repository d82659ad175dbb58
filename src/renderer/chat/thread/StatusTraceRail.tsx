import { cn } from '#renderer/ui/cn.ts';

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
