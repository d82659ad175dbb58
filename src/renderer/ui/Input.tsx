import type { ComponentProps } from 'react';
import { cn } from './cn.ts';
import { useFieldIds } from './Field.tsx';
import { fieldStyles } from './fieldStyles.ts';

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
