import { Store } from 'lucide-react';
import { cn } from '#renderer/ui/cn.ts';
import type { Workspace } from './useWorkspaces.ts';

export const WORKSPACE_COLORS = ['teal', 'amber', 'indigo', 'sky', 'slate', 'brand'] as const;
type WorkspaceColor = (typeof WORKSPACE_COLORS)[number];

export const colorStyles: Record<WorkspaceColor, string> = {
  teal: 'bg-(--persona-teal)',
  amber: 'bg-(--persona-amber)',
  indigo: 'bg-(--persona-indigo)',
  sky: 'bg-(--persona-sky)',
  slate: 'bg-(--persona-slate)',
  brand: 'bg-(--persona-brand)',
};

const isKnownColor = (color: string | null | undefined): color is WorkspaceColor =>
  WORKSPACE_COLORS.some((known) => known === color);

interface WorkspaceMarkProps extends Partial<Pick<Workspace, 'emoji' | 'color'>> {
  /** As the collapsed rail draws its icons. */
  large?: boolean;
}

/** The workspace's emoji on its colour; a shop front while the owner has chosen neither. */
export function WorkspaceMark({ emoji, color, large = false }: WorkspaceMarkProps) {
  const isColored = isKnownColor(color);
  if (!emoji && !isColored) return <Store aria-hidden className={cn(large && 'size-5')} />;
  return (
    <span
      aria-hidden
      // As wide as an icon for what stands beside it.
      className={cn(
        '-m-0.5 grid shrink-0 place-items-center rounded-[4px] leading-none',
        large ? 'size-6 text-body' : 'size-5 text-small',
        isColored && ['text-white', colorStyles[color]],
      )}
    >
      {emoji ?? <Store className="size-3!" />}
    </span>
  );
}
