import { useUIStore } from '#renderer/shell/uiStore.ts';
import { useMediaQuery } from '#renderer/ui/useMediaQuery.ts';

/** The conversation has no room for panels beside it: the window is small, or the browser's live view is docked. */
export function useIsNarrow(): boolean {
  const isDocked = useUIStore((ui) => ui.browserLiveDocked);
  return useMediaQuery(isDocked ? '(width < 102.5rem)' : '(width < 68.75rem)');
}
