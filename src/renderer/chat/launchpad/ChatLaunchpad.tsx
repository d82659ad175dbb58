import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { AdviceLineView } from './AdviceLineView.tsx';
import { AttentionStrip } from './AttentionStrip.tsx';
import { gridStyles, QuickActionsGrid } from './QuickActionsGrid.tsx';
import { useEducationAdvice } from './useEducationAdvice.ts';

interface ChatLaunchpadProps {
  /** Puts a text into the composer. */
  onPromptClick: (text: string) => void;
  onNavigate: (path: string) => void;
}

const REFRESH_MS = 10_000;
const PLACEHOLDERS = ['a', 'b', 'c', 'd', 'e', 'f'];

/** What the chat offers before a conversation. */
export function ChatLaunchpad({ onPromptClick, onNavigate }: ChatLaunchpadProps) {
  const workspaceId = useActiveProjectId();
  const { data, isError } = api.suggestions.getHomepage.useQuery(
    { workspaceId },
    { refetchInterval: REFRESH_MS },
  );
  const advice = useEducationAdvice();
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
  return (
    <div className="space-y-4">
      <AdviceLineView variant="card" advice={advice} />
      <AttentionStrip items={data.attention} onNavigate={onNavigate} />
      <QuickActionsGrid actions={data.actions} onPromptClick={onPromptClick} onNavigate={onNavigate} />
    </div>
  );
}
