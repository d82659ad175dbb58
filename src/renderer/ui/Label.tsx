import type { ComponentProps } from 'react';
import { cn } from './cn.ts';

export function Label({ className, ...rest }: ComponentProps<'label'>) {
  return <label {...rest} className={cn('w-fit text-ui font-medium', className)} />;
}
