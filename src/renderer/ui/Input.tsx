import type { ComponentProps } from 'react';
import { cn } from './cn.ts';
import { useFieldIds } from './Field.tsx';

interface InputProps extends Omit<ComponentProps<'input'>, 'size'> {
  size?: 'md' | 'sm';
}

export function Input({ size = 'md', className, ...rest }: InputProps) {
  return (
    <input
      {...useFieldIds()}
      {...rest}
      className={cn(fieldStyles, size === 'sm' ? 'h-7' : 'h-8', className)}
    />
  );
}

/** The edge and ground of everything that can be typed in or chosen from. */
export const fieldStyles =
  'w-full min-w-0 rounded-2 border border-edge bg-sheet px-2.5 text-ui text-ink disabled:opacity-50 ' +
  'aria-invalid:border-failed aria-invalid:inset-ring aria-invalid:inset-ring-failed';
