import { Bot, type LucideIcon } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import type { ToolCallStatus } from '../model/activity/activityState.ts';
import type { ToolCallGroup } from '../model/narration/getGroupNarration.ts';
import { isHeldBack } from '../model/narration/deriveOutcome.ts';
import { getToolLabel } from '../model/narration/toolWords.ts';
import { ActionDetail } from './ActionDetail.tsx';
import { CallStatusMark } from './CallStatusMark.tsx';
import { getToolIcon } from './toolIcons.ts';

interface ToolCallCardProps {
  /** The tool's name. */
  name: string;
  /** What it is called in words. */
  label?: string;
  icon?: LucideIcon;
  input?: unknown;
  result?: unknown;
  status: ToolCallStatus;
  errorMessage?: string;
  declined?: true;
  entityName?: string;
  /** Its number among others. */
  index?: number;
  /** Stands behind a numbered call. */
  summary?: string;
}

/** One call of a tool; opened, it shows what went in and what came out. */
export function ToolCallCard({
  name,
  label = name,
  icon = Bot,
  input,
  result,
  status,
  errorMessage,
  declined,
  entityName,
  index,
  summary,
}: ToolCallCardProps) {
  const [expanded, setExpanded] = useState(false);
  const hasDetails = input !== undefined || result !== undefined || Boolean(errorMessage);
  const base = entityName ? `${label}: "${entityName}"` : label;
  const numbered = `${index}. ${base}${summary ? ` — ${summary}` : ''}`;
  return (
    <CallRow
      icon={icon}
      label={index === undefined ? base : numbered}
      mark={<CallStatusMark status={declined ? 'declined' : isHeldBack({ result }) ? 'requested' : status} />}
      expanded={expanded && hasDetails}
      onToggle={hasDetails ? () => setExpanded(!expanded) : undefined}
    >
      <ActionDetail {...{ name, input, result, status, errorMessage, declined }} />
    </CallRow>
  );
}

interface CallRowProps {
  icon: LucideIcon;
  label: string;
  mark: ReactNode;
  expanded: boolean;
  /** Absent where there is nothing more to see. */
  onToggle?: () => void;
  children?: ReactNode;
}

/** One line of what an agent did, with its details beneath. */
function CallRow({ icon: Icon, label, mark, expanded, onToggle, children }: CallRowProps) {
  return (
    <div>
      <button
        type="button"
        disabled={!onToggle}
        {...(onToggle && { 'aria-expanded': expanded })}
        onClick={onToggle}
        className="-mx-1 flex min-h-6 w-[calc(100%+0.5rem)] items-center gap-2 rounded-2 px-1 text-left text-ui text-ink-2 live:hover:bg-hover live:hover:text-ink"
      >
        {onToggle && <Chevron open={expanded} />}
        <Icon className={cn('size-3.5!', !onToggle && 'ml-5.5')} />
        <span title={label} className="min-w-0 truncate">
          {label}
        </span>
        <span className="ml-auto flex">{mark}</span>
      </button>
      {expanded && <div className="mt-1 mb-2 ml-5.5">{children}</div>}
    </div>
  );
}

/** Calls of one tool that followed each other, in one line. */
export function ToolCallGroupCard({ group: { tool, calls, summary } }: { group: ToolCallGroup }) {
  const [expanded, setExpanded] = useState(false);
  const [label, icon] = [getToolLabel(tool), getToolIcon(tool)];
  const counts = [
    [summary.done, 'succeeded'],
    [summary.error, 'failed'],
    [summary.declined ?? 0, 'declined'],
    [summary.heldBack ?? 0, 'held back'],
    [summary.running, 'running'],
  ] as const;
  const parts = counts.flatMap(([count, word]) => (count > 0 ? [`${count} ${word}`] : []));
  const status =
    (summary.running > 0 && 'running') ||
    (summary.error > 0 && 'error') ||
    (summary.heldBack && 'requested') ||
    (summary.done > 0 ? 'done' : 'declined');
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
