import { Bot } from 'lucide-react';
import { ChatRow } from './ChatRow.tsx';

interface ErrorBlockProps {
  message: string;
  onDismiss: () => void;
}

/** Why there is no answer. */
export function ErrorBlock({ message, onDismiss }: ErrorBlockProps) {
  return (
    <ChatRow
      role="alert"
      className="text-failed-ink"
      avatar={
        <span className="grid size-7 place-items-center rounded-full bg-failed-tint">
          <Bot />
        </span>
      }
    >
      <div className="flex items-start gap-4 pt-0.75">
        <p className="min-w-0 flex-1 wrap-anywhere">{message}</p>
        <button
          type="button"
          onClick={onDismiss}
          className="rounded-1 font-medium text-accent-ink underline decoration-line-2 underline-offset-3 hover:decoration-current"
        >
          Dismiss
        </button>
      </div>
    </ChatRow>
  );
}
