/** What all thumbnails are made of. Lengths inside are in em, so that one drawing serves both sizes. */
import type { ReactNode } from 'react';
import type { ArtifactPreview } from '#shared/documents/index.ts';
import { cn } from '#renderer/ui/cn.ts';

export interface DrawingProps {
  preview: ArtifactPreview | undefined;
  compact: boolean;
}

interface FrameProps {
  compact?: boolean;
  children: ReactNode;
}

export const RISES = 'motion-safe:transition-transform group-hover:-translate-y-0.75';

/** Decorative: the tile or row that holds it carries the document's name and type. */
export const ThumbFrame = ({ compact, children }: FrameProps) => (
  <div
    aria-hidden
    style={{ fontSize: compact ? 2.5 : 8, lineHeight: 1.4 }}
    className={cn(
      'relative isolate shrink-0 overflow-hidden rounded-2 bg-well text-left font-normal text-ink-2 select-none',
      compact ? 'h-10 w-14' : 'aspect-16/11 w-full',
    )}
  >
    {children}
  </div>
);

/** It reaches below the frame by as much as it rises. */
export const Paper = ({ compact, children }: FrameProps) => (
  <div
    className={cn(
      'absolute inset-x-[12%] top-[10%] -bottom-0.75 overflow-hidden border border-b-0 border-line bg-sheet',
      !compact && 'rounded-t-1 shadow-1',
      RISES,
    )}
  >
    {children}
    <div className="absolute inset-x-0 bottom-0 h-[38%] bg-linear-to-b from-transparent to-sheet" />
  </div>
);

export const CornerBadge = ({ children }: { children: ReactNode }) => (
  <span className="absolute right-1.5 bottom-1.5 z-2 rounded-1 border border-line bg-raised px-1.5 text-micro text-ink-2">
    {children}
  </span>
);
