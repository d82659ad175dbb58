import { memo } from 'react';
import { BrowserSessionRow } from '../browser/BrowserSessionRow.tsx';
import type { ToolCallEntry } from '../model/activity/activityState.ts';
import type { BrowserRun } from '../model/activity/browserRuns.ts';
import { getToolLabel } from '../model/narration/toolWords.ts';
import { ToolCallCard } from '../tools/ToolCallCard.tsx';
import { getToolIcon } from '../tools/toolIcons.ts';

interface ToolsSectionProps {
  toolCalls: ToolCallEntry[];
  browserRuns: BrowserRun[];
  /** The turn is still running. */
  browserLive: boolean;
}

/** Every call of a turn. Drawn again only when one of them changed. */
export const MemoToolsSection = memo(function ToolsSection({
  toolCalls,
  browserRuns,
  browserLive,
}: ToolsSectionProps) {
  if (toolCalls.length === 0 && browserRuns.length === 0) {
    return <p className="text-ui text-ink-3">No tool calls yet.</p>;
  }
  return (
    <div className="space-y-0.5">
      {browserRuns.map((run, index) => (
        <BrowserSessionRow
          key={run.actions[0]?.key ?? index}
          run={run}
          live={browserLive && index === browserRuns.length - 1}
          compact
        />
      ))}
      {toolCalls.map(({ id, tool, ...call }, index) => (
        <ToolCallCard
          key={id ?? index}
          {...call}
          name={tool}
          label={getToolLabel(tool)}
          icon={getToolIcon(tool)}
          index={index + 1}
        />
      ))}
    </div>
  );
});
