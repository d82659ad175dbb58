/*
 * Renders the building blocks of the usage reports: table rows for a group and its agents, tiles
 * for totals, bars, and the complete view of one agent. The row types are inferred from the
 * router's output, so a field that changes there shows up here as a type error. Group rows and
 * agent rows share one set of figure cells, which keeps their columns aligned. Nothing here
 * fetches or keeps state; everything drawn comes from the props.
 */
import type { inferRouterOutputs } from '@trpc/server';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import type { AppRouter } from '#main/router/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Td } from '#renderer/ui/Table.tsx';
import { formatCredits } from '#shared/schemas/credits.ts';
import { againstBudget } from './summaryLines.tsx';
import { agentReportPath, formatChange, formatPercent, NOTHING, sparklinePoints } from './usageRules.ts';

type Reports = inferRouterOutputs<AppRouter>['arm'];
type Group = Reports['report']['groups'][number];
type Row = Group['agents'][number];

/**
 * Narrowest width, in percent, of a bar that is not `bare`.
 */
const LEAST_PERCENT = 2;

/** Which columns have something to say of any room or agent. */
export interface ShownColumns {
  asked: boolean;
  costEach: boolean;
}

interface GroupRowsProps {
  group: Group;
  /**
   * Outlines the whole group, agents included.
   */
  highlighted: boolean;
  shows: ShownColumns;
}

/**
 * Each group is its own `tbody`, so that the outline encloses its row and those of its agents. The
 * row's id is what `Report` scrolls to, and it falls back to the group's own id when there is no
 * program. Cells must keep the order of the table header; the empty last one holds the place of
 * the trend, which only agents have.
 */
export function GroupRows({ group, highlighted, shows }: GroupRowsProps) {
  const { kind, budgetUsd, costUsd, outcome, costPerOutcomeUsd } = group;
  return (
    <tbody className={cn(highlighted && 'outline-2 -outline-offset-2 outline-running')}>
      <tr id={`arm-group-${group.programId ?? group.id}`}>
        <Td className="py-2">
          <span className="mr-2 font-semibold">{group.name}</span>
          {kind === 'room' && (
            <Pill>{budgetUsd === null ? 'Uses the app budget' : againstBudget(costUsd, budgetUsd)}</Pill>
          )}
        </Td>
        <Figures of={group} emphasised showsAsked={shows.asked} />
        <Td>
          {outcome ? (
            <>
              <b>{outcome.used}</b> {outcome.usedLabel}
            </>
          ) : (
            NOTHING
          )}
        </Td>
        {shows.costEach && (
          <Td figures>{costPerOutcomeUsd === null ? NOTHING : formatCredits(costPerOutcomeUsd)}</Td>
        )}
        <Td />
      </tr>
      {group.agents.map((row) => (
        <AgentRow key={row.agentId} row={row} shows={shows} />
      ))}
    </tbody>
  );
}

function AgentRow({ row, shows }: { row: Row; shows: ShownColumns }) {
  // A null change reads "New" if the agent cost something in this period, and a dash if it did
  // not.
  const change = formatChange(row.changePct, row.costUsd > 0);
  // The empty cell under "Cost each" is needed whenever that column is shown, since only groups
  // have that figure. Without it the trend would move one column to the left.
  return (
    <tr>
      <Td className="py-1.5 pl-8">
        <Link to={agentReportPath(row.agentId)} className="mr-2 font-medium hover:underline">
          {row.name}
        </Link>
        {row.flag && (
          <Pill tone="needs" className="h-auto whitespace-normal">
            {row.flag}
          </Pill>
        )}
        {row.role && <p className="line-clamp-2 text-small text-ink-3">{row.role}</p>}
      </Td>
      <Figures of={row} showsAsked={shows.asked} />
      <Td>{row.producedLabel}</Td>
      {shows.costEach && <Td />}
      <Td>
        <span className="flex items-center gap-2 whitespace-nowrap">
          <Sparkline values={row.trend} />
          <span className={change.tone === 'flat' ? 'text-ink-3' : 'font-medium'}>{change.text}</span>
        </span>
      </Td>
    </tr>
  );
}

interface FiguresProps {
  /**
   * Only fields that both kinds of row have can be read from this.
   */
  of: Group | Row;
  emphasised?: boolean;
  showsAsked: boolean;
}

/**
 * Zeros become a dash, so "0 of 0" is never shown. With 10 jobs started, 8 finished and 6 clean,
 * the cells read "8 of 10" and "60%": the clean share is taken of the started jobs, not of the
 * finished ones.
 */
const Figures = ({ of, emphasised, showsAsked }: FiguresProps) => (
  <>
    <Td figures className={cn('text-money-ink', emphasised && 'font-semibold')}>
      {formatCredits(of.costUsd)}
    </Td>
    <Td figures>{of.jobsStarted > 0 ? `${of.jobsFinished} of ${of.jobsStarted}` : NOTHING}</Td>
    <Td figures>{formatPercent(of.jobsClean, of.jobsStarted)}</Td>
    {showsAsked && <Td figures>{of.asked || NOTHING}</Td>}
  </>
);

/**
 * Width and height repeat the defaults of `sparklinePoints`, so change them together or the line
 * will no longer fit its box. It is hidden from screen readers because the text beside it states
 * the change.
 */
const Sparkline = ({ values }: { values: number[] }) => (
  <svg aria-hidden width={88} height={24} className="shrink-0 text-accent-ink @max-[56rem]:hidden">
    <polyline
      points={sparklinePoints(values)}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.6}
      strokeLinejoin="round"
      strokeLinecap="round"
    />
  </svg>
);

interface TileProps {
  label: string;
  /**
   * A number is printed with the separators of the reader's locale; anything else is shown as
   * given, so formatted amounts come in as strings.
   */
  value: ReactNode;
  detail?: string;
  children?: ReactNode;
}

export const Tile = ({ label, value, detail, children }: TileProps) => (
  <div className="grid content-start gap-1 px-4">
    <p className="text-small text-ink-2">{label}</p>
    <p className="text-page">{typeof value === 'number' ? value.toLocaleString() : value}</p>
    {children}
    {detail && <p className="text-small text-ink-2">{detail}</p>}
  </div>
);

export const Tiles = ({ children }: { children: ReactNode }) => (
  <Sheet className="grid auto-cols-fr grid-flow-col divide-x divide-line py-3.5">{children}</Sheet>
);

/** Even nothing shows a sliver, unless the bar is `bare`. */
export function Bar({ fraction, bare = false }: { fraction: number; bare?: boolean }) {
  // A fraction of 0.004 rounds to 0 and is lifted to 2, 0.5 gives 50, and 1.3 is capped at 100.
  // With `bare`, the fraction is ignored, so the bar stays empty.
  const percent = bare ? 0 : Math.min(100, Math.max(LEAST_PERCENT, Math.round(fraction * 100)));
  return (
    <div aria-hidden className="h-1.5 overflow-hidden rounded-full bg-line">
      <div className="h-full rounded-full bg-accent-ink" style={{ width: `${percent}%` }} />
    </div>
  );
}

/** What one agent cost and finished, and its spending week by week. */
export function AgentFigures({ report, note }: { report: Reports['agent']; note: string }) {
  const { jobsStarted, jobsFinished, jobsClean, weekly } = report;
  // The leading 0 covers an agent without weeks, where `Math.max` would return -Infinity. A result
  // of 0 also selects the message instead of the rows, so the division by `most` below never meets
  // a zero.
  const most = Math.max(0, ...weekly.map(({ costUsd }) => costUsd));
  // Bars are relative to the dearest week: 4 beside a top of 8 fills half. A week without cost is
  // drawn bare, so that it differs from one with a tiny cost. The week's label is also the row key
  // and has to be unique within the report.
  return (
    <>
      <Tiles>
        <Tile label="Agent spend" value={formatCredits(report.costUsd)} detail="With chats and helpers." />
        <Tile
          label="Jobs finished"
          value={jobsFinished}
          detail={`${jobsStarted} started · ${jobsFinished - jobsClean} finished with errors`}
        />
        <Tile
          label="Clean completion"
          value={formatPercent(jobsClean, jobsStarted)}
          detail={`${jobsClean} of ${jobsStarted} ended without an error`}
        />
      </Tiles>
      <Sheet className="mt-4 px-4 py-3 text-ui">
        <h2 className="text-title">Weekly spend</h2>
        <p className="text-small text-ink-2">{note}</p>
        {most === 0 && <p className="mt-2 text-ink-2">No weekly usage recorded.</p>}
        {(most > 0 ? weekly : []).map(({ label, costUsd }) => (
          <div key={label} className="mt-2 grid grid-cols-[8rem_1fr_6rem] items-center gap-3">
            {label}
            <Bar fraction={costUsd / most} bare={costUsd === 0} />
            <span className="text-right text-money-ink">{formatCredits(costUsd)}</span>
          </div>
        ))}
      </Sheet>
    </>
  );
}
