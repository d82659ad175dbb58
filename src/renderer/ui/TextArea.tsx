import type { ComponentProps } from 'react';
import { cn } from './cn.ts';
import { useFieldIds } from './Field.tsx';
import { fieldStyles } from './Input.tsx';

/** Grows with its text, up to `max-h-*`. */
export function TextArea({ className, rows = 3, ...rest }: ComponentProps<'textarea'>) {
  return (
    <textarea
      rows={rows}
      {...useFieldIds()}
      {...rest}
      className={cn(fieldStyles, 'field-sizing-content max-h-80 resize-none py-1.5', className)}
      style={{ minHeight: `calc(${rows} * var(--lh-ui) + 14px)`, ...rest.style }}
    />
  );
}
