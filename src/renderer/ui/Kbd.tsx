import { cn } from './cn.ts';

/** A key, or keys pressed together. */
export function Kbd({ keys, className }: { keys: string; className?: string }) {
  return <kbd className={cn('font-sans text-micro text-ink-3', className)}>{keys}</kbd>;
}
