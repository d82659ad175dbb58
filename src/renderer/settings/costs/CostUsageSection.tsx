/*
 * Draws the Cost & Usage page: the monthly budget, organization reporting, totals by period, a
 * daily chart and tables by task, run and chat. Each block runs its own query for the active
 * workspace with the shared LIVE options, so one that fails leaves the others standing. The tables
 * go through one generic UsageTable, which gets the query result and a list of columns. Changed
 * documents also trigger a reread of all cost queries, gathered so that a burst causes only one.
 * Amounts are shown in credits, though the budget is stored in dollars.
 */
import { useMutation } from '@tanstack/react-query';
import { lazy, Suspense, useEffect, useRef } from 'react';
import { CostByAgentLink } from '#renderer/agents/usage/summaryLines.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { PageHeading } from '#renderer/ui/Page.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { dateAndTime } from '#renderer/ui/dateAndTime.ts';
import { useCommittedText } from '#renderer/ui/useCommittedText.ts';
import { readableName } from '#shared/readableName.ts';
import { creditFigure, CREDITS_PER_DOLLAR } from '#shared/schemas/credits.ts';
import { OrgArmReportingSetting } from './OrgArmReportingSetting.tsx';
import { PriceAge } from './PriceAge.tsx';

/**
 * React's lazy expects a default export, so the named one is wrapped. The chart's code is fetched
 * only when there are days to draw.
 */
const SpendChart = lazy(async () => ({ default: (await import('./SpendChart.tsx')).SpendChart }));

const REREAD_MS = 5000;
/**
 * Asks again every 30 seconds, and on focus and on mount even if the cached answer still counts as
 * fresh. The budget row and the summary cards use the same input with these options and so share
 * one cached answer.
 */
const LIVE = { refetchInterval: 30_000, refetchOnWindowFocus: 'always', refetchOnMount: 'always' } as const;

/**
 * A kind without an entry here falls back to readableName in the tasks table.
 */
const TASK_LABELS: Readonly<Record<string, string>> = {
  run_agent: 'Agent work',
  artifact_generate: 'Writing documents',
  context_compression: 'Shortening long chats',
  context_light: 'Choosing context',
  custom_tool_generate: 'Writing tools',
  finalization_critic: 'Checking answers',
  inbox_triage: 'Sorting email',
  memory_extraction: 'Remembering',
  unclassified: 'Other',
};

const when = (iso: string | null) => (iso ? dateAndTime(iso) : '—');

/** A document that changes was likely paid for. An agent that writes one reports hundreds of changes. */
function useRereadOnDocumentChanges(): void {
  const { costs } = api.useUtils();
  const timer = useRef<number>(undefined);
  // Drops a waiting reread when the page is left.
  useEffect(() => () => clearTimeout(timer.current), []);
  api.artifacts.onUpdated.useSubscription(undefined, {
    onData() {
      // The first change starts the timer and later ones leave it alone, so a steady stream cannot
      // put the reread off. Changes at 0, 1 and 4 seconds give one reread at 5 seconds; another at
      // 6 seconds gives the next at 11.
      timer.current ??= window.setTimeout(() => {
        // Must be emptied, or the assignment above would never start a second timer.
        timer.current = undefined;
        void costs.invalidate();
      }, REREAD_MS);
    },
  });
}

export function CostUsageSection() {
  useRereadOnDocumentChanges();
  return (
    <>
      <PageHeading
        title="Cost & Usage"
        subtitle="What your agents spend on AI models, and how much they may in a month."
      />
      <div className="grid grid-cols-1 gap-4">
        <Sheet>
          <BudgetCard />
          <OrgArmReportingSetting />
        </Sheet>
        <Sheet data-setting="usage" tabIndex={-1}>
          <UsageSummaryCards />
          <DailyChart />
          <PriceAge />
        </Sheet>
        <CostByAgentLink />
        <TasksTable />
        <RunsTable />
        <SessionsTable />
      </div>
    </>
  );
}

/**
 * The amount is typed in credits and saved in dollars. An error thrown by the check rejects the
 * mutation like a failed save, so both reach the user through the same feedback.
 */
function BudgetCard() {
  const workspaceId = useActiveProjectId();
  const { client } = api.useUtils();
  const { data, refetch } = api.settings.getPreferences.useQuery({ workspaceId });
  const { data: spent } = api.costs.getSummary.useQuery({ workspaceId }, LIVE);
  const save = useMutation({
    mutationFn: async (text: string) => {
      // Allows up to nine digits with one or two decimals. '400' and '0.5' pass; '0.00', '-5',
      // '1e3' and '12.345' are refused. Empty text skips the check, since it stands for no limit.
      if (text !== '' && !(/^\d{1,9}(\.\d{1,2})?$/.test(text) && Number(text) > 0)) {
        throw new Error('Enter a number above 0, like 400, or nothing for no limit.');
      }
      // At 10 US cents a credit, 400 credits are sent as 40 dollars, and an empty field as null.
      await client.settings.setMonthlyBudget.mutate({
        workspaceId,
        usd: text === '' ? null : Number(text) / CREDITS_PER_DOLLAR,
      });
      await refetch();
    },
  });
  // Rounding to two decimals removes the noise of floating point, and the outer Number drops
  // trailing zeros: 40 dollars become '400.00' and then '400'. No budget gives an empty text,
  // which shows the placeholder.
  const stored = data?.monthlyBudgetUsd
    ? String(Number((data.monthlyBudgetUsd * CREDITS_PER_DOLLAR).toFixed(2)))
    : '';
  // The feedback below compares numbers and not texts, so '400.0' over a stored '400' does not
  // count as a change.
  const { field, dirty } = useCommittedText(stored, save.mutate);
  // Left out until the summary has been read, and also where no limit is set.
  const used = spent && stored ? ` ${creditFigure(spent.month)} of ${stored} credits used this month.` : '';
  return (
    <SettingRow
      id="budget"
      label="Monthly budget"
      description={`A credit is 10 US cents. Agents pause when the budget is used up.${used}`}
    >
      <span className="relative w-36 shrink-0">
        <Input
          id="budget"
          {...field}
          disabled={!data}
          inputMode="decimal"
          placeholder="No limit"
          className="pr-14 text-right"
        />
        <span className="pointer-events-none absolute top-1.75 right-2.5 text-ui text-ink-3">credits</span>
      </span>
      <SettingFeedback mutation={save} dirty={dirty && Number(field.value) !== Number(stored)} />
    </SettingRow>
  );
}

/**
 * The first of each pair is the key under which the summary holds that total, so it has to match
 * the answer of getSummary.
 */
const PERIODS = [
  ['today', 'Today'],
  ['week', 'This Week'],
  ['month', 'This Month'],
  ['all', 'All Time'],
] as const;

/**
 * A dash stands in for each figure until the summary arrives, so that an unknown amount is not
 * taken for zero.
 */
function UsageSummaryCards() {
  const { data } = api.costs.getSummary.useQuery({ workspaceId: useActiveProjectId() }, LIVE);
  return (
    <dl className="grid grid-cols-2 gap-y-3 border-b border-line py-3.5 text-ink-2 wide:grid-cols-4">
      {PERIODS.map(([period, label]) => (
        <div key={period} className="border-line px-4 even:border-l wide:not-first:border-l">
          <dt className="text-small">{label}</dt>
          <dd className="mt-0.5 text-ui">
            <b className="text-head text-money-ink">{data ? creditFigure(data[period]) : '—'}</b> credits
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** What was asked of the main process. */
interface Reading {
  error: { message: string } | null;
  refetch: () => unknown;
}

/** That nothing was used is said only once it is known. */
function Unread({ usage: { error, refetch } }: { usage: Reading }) {
  // Callers draw this only while they have no data. Without an error the first answer is still
  // awaited. A later reread that fails leaves the earlier figures in place, as the query keeps its
  // data.
  if (!error) return <LoadingRows rows={1} />;
  return (
    <ErrorState
      className="py-4"
      title="This could not be read"
      detail={error.message}
      onRetry={() => void refetch()}
    />
  );
}

function DailyChart() {
  const usage = api.costs.getByDateRange.useQuery({ workspaceId: useActiveProjectId(), days: 30 }, LIVE);
  // Missing data and an empty list are kept apart here: the first means loading or failed, the
  // second that nothing was used.
  const days = usage.data;
  return (
    <div className="px-4 py-3">
      <h2>Daily Spend — Last 30 Days</h2>
      {!days ? (
        <Unread usage={usage} />
      ) : days.length === 0 ? (
        <p className="mt-1 text-ui text-ink-2">No usage recorded yet.</p>
      ) : (
        <div className="h-40">
          <Suspense>
            <SpendChart days={days} />
          </Suspense>
        </div>
      )}
    </div>
  );
}

/**
 * What a row must have to be shown in a UsageTable. The shared credit and token columns read these
 * fields alone, so they fit any row type that extends this one.
 */
interface Usage {
  totalCost: number;
  inputTokens: number;
  outputTokens: number;
}

interface Column<Row> {
  head: string;
  width?: string;
  cell: (row: Row) => string;
}

const CREDITS: Column<Usage> = { head: 'Credits', width: 'w-20', cell: (row) => creditFigure(row.totalCost) };
/**
 * Kept apart from Usage because not every row counts calls; the runs table leaves this column out.
 */
const CALLS: Column<{ callCount: number }> = {
  head: 'Calls',
  width: 'w-18',
  cell: (row) => row.callCount.toLocaleString(),
};
const TOKENS: Column<Usage>[] = [
  { head: 'Tokens In', width: 'w-26', cell: (row) => row.inputTokens.toLocaleString() },
  { head: 'Tokens Out', width: 'w-30', cell: (row) => row.outputTokens.toLocaleString() },
];

interface UsageTableProps<Row> {
  title: string;
  aside: string;
  empty: string;
  /**
   * The row type is inferred from this data alone. NoInfer on idOf and columns makes them be
   * checked against it, so a cell that reads a field the rows lack is a type error.
   */
  usage: Reading & { data: Row[] | undefined };
  idOf: (row: NoInfer<Row>) => string;
  /** The first names the row. */
  columns: Column<NoInfer<Row>>[];
}

/**
 * The first column is treated as the name: it is cut when too long, with the full text in its
 * title, and the others are set as figures. The credits column is recognized by identity, so a
 * table has to pass CREDITS itself and not a copy to get its styling. Heads serve as keys and must
 * differ within one table.
 */
function UsageTable<Row extends Usage>({ title, aside, empty, usage, idOf, columns }: UsageTableProps<Row>) {
  const rows = usage.data;
  return (
    <Sheet>
      <h2 className="px-4 pt-3">
        {title} <span className="ml-0.5 text-small font-normal text-ink-3">{aside}</span>
      </h2>
      {!rows ? (
        <Unread usage={usage} />
      ) : rows.length === 0 ? (
        <p className="px-4 pt-1 pb-3 text-ui text-ink-2">{empty}</p>
      ) : (
        <div className="overflow-x-auto">
          <Table aria-label={title} className="min-w-136">
            <thead>
              <tr>
                {columns.map(({ head, width }, at) => (
                  <Th key={head} figures={at > 0} className={width}>
                    {head}
                  </Th>
                ))}
              </tr>
            </thead>
            <tbody>
              {rows.map((row) => (
                <tr key={idOf(row)}>
                  {columns.map((column, at) => (
                    <Td
                      key={column.head}
                      figures={at > 0}
                      title={at === 0 ? column.cell(row) : undefined}
                      className={
                        at === 0
                          ? 'truncate'
                          : column === CREDITS
                            ? 'font-semibold text-money-ink'
                            : 'text-ink-2'
                      }
                    >
                      {column.cell(row)}
                    </Td>
                  ))}
                </tr>
              ))}
            </tbody>
          </Table>
        </div>
      )}
    </Sheet>
  );
}

/**
 * Covers the last 30 days by kind of task, the same span as the chart.
 */
function TasksTable() {
  const usage = api.costs.getByTaskKind.useQuery({ workspaceId: useActiveProjectId(), days: 30 }, LIVE);
  return (
    <UsageTable
      title="By Task"
      aside="(last 30 days)"
      empty="No task usage recorded yet."
      usage={usage}
      idOf={(row) => row.taskKind}
      columns={[
        { head: 'Task', cell: ({ taskKind }) => TASK_LABELS[taskKind] ?? readableName(taskKind) },
        CREDITS,
        CALLS,
        ...TOKENS,
      ]}
    />
  );
}

/**
 * Limited by number and not by time: up to 20 runs, however old. A run without a start time shows
 * a dash for its date.
 */
function RunsTable() {
  const usage = api.costs.getByRun.useQuery({ workspaceId: useActiveProjectId(), limit: 20 }, LIVE);
  return (
    <UsageTable
      title="Recent Workflow Runs"
      aside="(last 20)"
      empty="No workflow runs recorded yet. Chat and Run-mode activity appears under Recent Chats below."
      usage={usage}
      idOf={(row) => row.runId}
      columns={[
        { head: 'Workflow', cell: (run) => run.playbookName },
        { head: 'Date', width: 'w-32', cell: (run) => when(run.startTime) },
        CREDITS,
        ...TOKENS,
      ]}
    />
  );
}

function SessionsTable() {
  const usage = api.costs.getBySession.useQuery({ workspaceId: useActiveProjectId(), limit: 20 }, LIVE);
  return (
    <UsageTable
      title="Recent Chats"
      aside="(last 20)"
      empty="No chat activity recorded yet."
      usage={usage}
      idOf={(row) => row.sessionId}
      columns={[
        { head: 'Chat', cell: (chat) => chat.title },
        { head: 'Last activity', width: 'w-32', cell: (chat) => when(chat.latestAt) },
        CALLS,
        CREDITS,
        ...TOKENS,
      ]}
    />
  );
}
