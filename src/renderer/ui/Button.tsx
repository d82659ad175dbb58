import type { ComponentProps, MouseEvent } from 'react';
import { buttonStyles, type ButtonSize, type ButtonVariant } from './buttonStyles.ts';
import { cn } from './cn.ts';
import { Spinner } from './Spinner.tsx';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /**
   * What it started is still running: it stays in place and keeps the focus, but does nothing. Where it is given, a
   * double click counts once, since the second press may come before this is known.
   */
  pending?: boolean;
}

export function Button({ variant, size, pending, className, children, onClick, ...rest }: ButtonProps) {
  const press = (event: MouseEvent<HTMLButtonElement>) => {
    if (!pending && event.detail < 2) return onClick?.(event);
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <button
      type="button"
      {...rest}
      {...(pending ? { 'aria-disabled': true, 'aria-busy': true } : {})}
      onClick={pending === undefined ? onClick : press}
      className={cn(buttonStyles({ variant, size }), className)}
    >
      {pending && <Spinner className="size-3.5" />}
      {children}
    </button>
  );
}
