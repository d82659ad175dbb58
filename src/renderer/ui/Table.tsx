import type { ComponentProps } from 'react';
import { cn } from './cn.ts';

/** Stands on a sheet. Words left, figures right; the heads give the columns their widths. */
export function Table({ className, ...rest }: ComponentProps<'table'>) {
  return <table {...rest} className={cn('w-full table-fixed text-ui', className)} />;
}

interface Figures {
  /** The column holds numbers. */
  figures?: boolean;
}

/** Words that follow a figure stand off from it, or the two would read as one. */
const cell = (figures?: boolean) =>
  cn('pl-4 last:pr-4', figures ? 'text-right whitespace-nowrap' : 'text-left [.text-right+&]:pl-8');

export function Th({ figures, className, ...rest }: ComponentProps<'th'> & Figures) {
  return <th scope="col" {...rest} className={cn('kind h-8', cell(figures), className)} />;
}

export function Td({ figures, className, ...rest }: ComponentProps<'td'> & Figures) {
  return <td {...rest} className={cn('h-9 border-t border-line', cell(figures), className)} />;
}
