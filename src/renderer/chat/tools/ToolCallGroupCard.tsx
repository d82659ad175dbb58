import { useState } from 'react';
import type { ToolCallGroup } from '../model/narration/groupConsecutiveTools.ts';
import { getToolLabel } from '../model/narration/toolLabels.ts';
import { CallRow } from './CallRow.tsx';
import { CallStatusMark } from './CallStatusMark.tsx';
import { ToolCallCard } from './ToolCallCard.tsx';
import { getToolIcon } from './toolIcons.ts';

/** Calls of one tool that followed each other, in one line. */
export function ToolCallGroupCard({ group: { tool, calls, summary } }: { group: ToolCallGroup }) {
  const [expanded, setExpanded] = useState(false);
  const [label, icon] = [getToolLabel(tool), getToolIcon(tool)];
  const counts = [
    [summary.done, 'succeeded'],
    [summary.error, 'failed'],
    [summary.declined ?? 0, 'declined'],
    [summary.running, 'running'],
  ] as const;
  const parts = counts.flatMap(([count, word]) => (count > 0 ? [`${count} ${word}`] : []));
  const status =
    summary.running > 0 ? 'running' : summary.error > 0 ? 'error' : summary.done > 0 ? 'done' : 'declined';
  return (
    <CallRow
      icon={icon}
      label={`${label} x${summary.total}${parts.length > 0 ? ` — ${parts.join(', ')}` : ''}`}
      mark={<CallStatusMark status={status} />}
      expanded={expanded}
      onToggle={() => setExpanded(!expanded)}
    >
      {calls.map(({ tool: name, id, ...call }, index) => (
        <ToolCallCard key={id ?? index} {...call} name={name} label={label} icon={icon} index={index + 1} />
      ))}
    </CallRow>
  );
}
