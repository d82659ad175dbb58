import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';

/**
 * Gives an answer that cannot be taken back. The next question may appear under the pointer at once, so
 * only the first press of a double click counts.
 */
export const AnswerButton = ({ onClick, ...rest }: ButtonProps) => (
  <Button
    {...rest}
    onClick={(event) => {
      if (event.detail > 1) event.preventDefault();
      else onClick?.(event);
    }}
  />
);
