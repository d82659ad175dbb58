/*
 * Puts one-line summaries of usage on other screens, each with a link into the full report. The
 * agent and room lines first ask whether the report is enabled, then fetch their own line, and
 * render nothing until both answers are in. The budget wording is shared with the pill in the
 * report table.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { creditFigure, formatCredits } from '#shared/schemas/credits.ts';
import { TextLink } from '../parts.tsx';
import { agentReportPath, useArmEnabled } from './usageRules.ts';

const jobsPart = ({ jobsStarted, jobsFinished }: { jobsStarted: number; jobsFinished: number }) =>
  jobsStarted > 0 ? `${jobsFinished} of ${jobsStarted} jobs finished` : 'no jobs yet';

export const againstBudget = (costUsd: number, budgetUsd: number): string =>
  `${creditFigure(costUsd)} of the room’s ${formatCredits(budgetUsd)}`;

/** This month of one agent. */
export function AgentArmSummaryLine(of: { workspaceId: string; agentId: string }) {
  // Hooks cannot be skipped, so an empty id holds the query back through `enabled`.
  const enabled = useArmEnabled() && of.agentId !== '';
  const { data: line } = api.arm.agentLine.useQuery(of, { enabled });
  // `enabled` is checked again because a disabled query can still return cached data.
  if (!enabled || !line) return null;
  return (
    <p className="text-small text-ink-2">
      {line.label}: {formatCredits(line.costUsd)} · {jobsPart(line)} ·{' '}
      <TextLink to={agentReportPath(of.agentId)}>See in Resources</TextLink>
    </p>
  );
}

/** This month of one room. */
export function RoomArmSummaryLine(of: { workspaceId: string; programId: string }) {
  const enabled = useArmEnabled() && of.programId !== '';
  const { data: line } = api.arm.roomLine.useQuery(of, { enabled });
  if (!enabled || !line) return null;
  const { costUsd, budgetUsd, outcome } = line;
  // Optional parts are left out before joining, so no separator is left dangling. A room without a
  // budget of its own shows plain spending.
  const parts = [
    budgetUsd === null ? `${formatCredits(costUsd)} spent` : againstBudget(costUsd, budgetUsd),
    jobsPart(line),
    ...(outcome ? [`${outcome.used} ${outcome.usedLabel}`] : []),
  ];
  // The `room` parameter makes the report scroll to this group and outline it.
  return (
    <p className="text-small text-ink-2">
      <b>{line.label}:</b> {parts.join(' · ')} ·{' '}
      <TextLink to={`/arm?room=${encodeURIComponent(of.programId)}`}>Resources</TextLink>
    </p>
  );
}

/** Leads from the costs by task to those by room and agent. */
export function CostByAgentLink() {
  if (!useArmEnabled()) return null;
  return (
    <p className="text-ui text-ink-2">
      <TextLink to="/arm">See what each room and agent cost and got done</TextLink> under Resources.
    </p>
  );
}
