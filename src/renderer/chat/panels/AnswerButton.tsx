import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';

/**
 * Gives an answer that cannot be taken back. The next question may appear under the pointer at once, so
 * only the first press of a double click counts, and of a key that is held down.
 */
export const AnswerButton = ({ onClick, onKeyDown, ...rest }: ButtonProps) => (
  <Button
    {...rest}
    onKeyDown={(event) => {
      if (event.repeat && event.key === 'Enter') event.preventDefault();
      onKeyDown?.(event);
    }}
    onClick={(event) => {
      if (event.detail > 1) event.preventDefault();
      else onClick?.(event);
    }}
  />
);
