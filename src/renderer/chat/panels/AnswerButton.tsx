import { useEffect, useState } from 'react';
import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';

/** Longer than a double click takes on any system. */
const UNREAD_MS = 700;
let answeredAt = -Infinity;

/**
 * Gives an answer that cannot be taken back. The next question may appear under the pointer at once, so its buttons wait
 * until nobody can press them by the same double click, and of a key that is held down only the first press counts.
 */
export function AnswerButton({ onClick, onKeyDown, disabled, ...rest }: ButtonProps) {
  const [isUnread, setIsUnread] = useState(() => performance.now() - answeredAt < UNREAD_MS);
  useEffect(() => {
    if (!isUnread) return;
    const timer = setTimeout(() => setIsUnread(false), UNREAD_MS);
    return () => clearTimeout(timer);
  }, [isUnread]);
  return (
    <Button
      {...rest}
      disabled={disabled === true || isUnread}
      onKeyDown={(event) => {
        if (event.repeat && event.key === 'Enter') event.preventDefault();
        onKeyDown?.(event);
      }}
      onClick={(event) => {
        if (event.detail > 1) return event.preventDefault();
        answeredAt = performance.now();
        onClick?.(event);
      }}
    />
  );
}
