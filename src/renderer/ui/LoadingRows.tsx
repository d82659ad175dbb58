import { cn } from './cn.ts';

/** The shape of what is coming, for a sheet without content yet. */
export function LoadingRows({ rows = 2, className }: { rows?: number; className?: string }) {
  return (
    <div role="status" aria-busy="true" aria-label="Loading…" className={className}>
      {Array.from({ length: rows }, (_, row) => (
        <div key={row} className={cn('grid gap-2 border-line px-4 py-3.5', row > 0 && 'border-t')}>
          <div className="h-2.25 w-[55%] rounded-1 bg-line" />
          <div className="h-2.25 rounded-1 bg-line" />
          <div className="h-2.25 w-[30%] rounded-1 bg-line" />
        </div>
      ))}
    </div>
  );
}
