/*
 * Fetches the suggestions for the active workspace and lays them out as advice, attention items
 * and quick actions. The query refreshes on a timer, while the advice comes from its own hook and
 * does not hold up the rest. Presses leave through the two callbacks: texts go to the composer and
 * paths to the navigation.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import type { AttentionItem } from '#shared/homepage.ts';
import { AdviceLineView } from './AdviceLineView.tsx';
import { attentionIcon, gridStyles, QuickActionsGrid } from './QuickActionsGrid.tsx';
import { useEducationAdvice } from './useEducationAdvice.ts';

interface ChatLaunchpadProps {
  /** Puts a text into the composer. */
  onPromptClick: (text: string) => void;
  onNavigate: (path: string) => void;
}

const REFRESH_MS = 10_000;
/**
 * Serve only as React keys; their number sets how many tiles pulse while loading, two rows of
 * three in the wide grid.
 */
const PLACEHOLDERS = ['a', 'b', 'c', 'd', 'e', 'f'];

/** What the chat offers before a conversation. */
export function ChatLaunchpad({ onPromptClick, onNavigate }: ChatLaunchpadProps) {
  const workspaceId = useActiveProjectId();
  const { data, isError } = api.suggestions.getHomepage.useQuery(
    { workspaceId },
    { refetchInterval: REFRESH_MS },
  );
  const advice = useEducationAdvice();
  // Only a missing answer leads in here. When a later refresh fails, React Query keeps the last
  // `data`, so the suggestions stay on screen.
  if (!data) {
    // The chat works without suggestions, and the next refresh tries again.
    if (isError) return null;
    return (
      <div aria-busy="true" aria-label="Loading suggestions" className={gridStyles}>
        {PLACEHOLDERS.map((key) => (
          <div key={key} className="h-22 animate-pulse rounded-3 bg-well" />
        ))}
      </div>
    );
  }
  // The advice card and the strip each render nothing when empty, so the vertical spacing applies
  // only to the sections that are there.
  return (
    <div className="space-y-4">
      <AdviceLineView variant="card" advice={advice} />
      <AttentionStrip items={data.attention} onNavigate={onNavigate} />
      <QuickActionsGrid actions={data.actions} onPromptClick={onPromptClick} onNavigate={onNavigate} />
    </div>
  );
}

interface AttentionStripProps {
  items: readonly AttentionItem[];
  onNavigate: (path: string) => void;
}

/** What the owner should look at first. */
function AttentionStrip({ items, onNavigate }: AttentionStripProps) {
  // An empty flex row would still count as a child of the spaced column and leave a gap above the
  // quick actions.
  if (items.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-2">
      {items.map(({ id, icon, label, count, href }) => {
        const Icon = attentionIcon(icon);
        return (
          <button
            key={id}
            type="button"
            onClick={() => onNavigate(href)}
            className="flex h-8 items-center gap-2 rounded-2 border border-line-2 px-3 text-ui font-medium hover:bg-hover"
          >
            <Icon className="size-3.5! text-ink-2" />
            {label}
            <span className="rounded-full bg-needs-tint px-1.75 text-small text-needs-ink">{count}</span>
          </button>
        );
      })}
    </div>
  );
}
