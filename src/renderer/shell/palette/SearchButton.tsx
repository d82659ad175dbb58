import { Search } from 'lucide-react';
import { shortcutLabel } from '#renderer/shell/shortcuts.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Kbd } from '#renderer/ui/Kbd.tsx';

interface SearchButtonProps {
  collapsed: boolean;
  onClick: () => void;
}

/** Opens the command palette from the rail. */
export function SearchButton({ collapsed, onClick }: SearchButtonProps) {
  return (
    <button
      type="button"
      data-tour="search"
      onClick={onClick}
      className={cn(
        'flex w-full items-center rounded-2 -outline-offset-2 hover:bg-rail-hover',
        collapsed
          ? 'min-h-11 low:min-h-8 flex-col justify-center gap-0.5 text-[10px] leading-3 tracking-[-0.01em]'
          : 'min-h-7 gap-2.25 px-2',
      )}
    >
      <Search className={collapsed ? 'size-5' : undefined} />
      <span className={cn(collapsed && 'low:sr-only')}>Search</span>
      {!collapsed && <Kbd keys={shortcutLabel('k')} className="ml-auto text-rail-ink-2" />}
    </button>
  );
}
