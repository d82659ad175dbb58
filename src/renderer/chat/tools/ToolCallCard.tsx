import { Bot, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import type { ToolCallStatus } from '../model/activity/activityState.ts';
import { ActionDetail } from './ActionDetail.tsx';
import { CallRow } from './CallRow.tsx';
import { CallStatusMark } from './CallStatusMark.tsx';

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
      mark={<CallStatusMark status={declined ? 'declined' : status} />}
      expanded={expanded && hasDetails}
      onToggle={hasDetails ? () => setExpanded(!expanded) : undefined}
    >
      <ActionDetail {...{ name, input, result, status, errorMessage, declined }} />
    </CallRow>
  );
}
