import { LoaderCircle } from 'lucide-react';
import { cn } from './cn.ts';

/** Something is at work. Named only where no text beside it says what. */
export function Spinner({ label, className }: { label?: string; className?: string }) {
  return (
    <LoaderCircle
      className={cn('animate-spin', className)}
      {...(label ? { role: 'img', 'aria-label': label } : {})}
    />
  );
}
