/*
 * A button of the rail with an icon, a label and a key hint; it holds no state and leaves to its
 * parent what a click does.
 */
import { Search } from 'lucide-react';
import { shortcutLabel } from '#renderer/shell/shortcuts.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Kbd } from '#renderer/ui/Kbd.tsx';
import { tileStyles } from '../navigation/tileStyles.ts';

interface SearchButtonProps {
  /**
   * Takes the tile styles and a larger icon, and drops the key hint. The label stays in the
   * markup, so the button keeps its name for screen readers where `low:` hides it.
   */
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
        collapsed ? tileStyles : 'min-h-7 gap-2.25 px-2',
      )}
    >
      <Search className={collapsed ? 'size-5' : undefined} />
      <span className={cn(collapsed && 'low:sr-only')}>Search</span>
      {!collapsed && <Kbd keys={shortcutLabel('k')} className="ml-auto text-rail-ink-2" />}
    </button>
  );
}
