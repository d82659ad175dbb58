/*
 * Draws the usage report at one of two depths: every group with its agents, or a single agent when
 * the address names one. The address holds the view state: the period and the room to point out
 * are read from the query string, and the period chips write back to it. Workspace and period
 * travel together as one span into the heading and the report, where they become the query input.
 * Each report shows a pending sheet until it has data, then hands the figures to the shared report
 * parts. A switch in the settings can replace the whole report with a short note.
 */
import { keepPreviousData } from '@tanstack/react-query';
import { Gauge } from 'lucide-react';
import { useDeferredValue, useEffect, type ComponentProps } from 'react';
import { useParams, useSearchParams } from 'react-router';
import type { ArmPeriod } from '#main/models/index.ts';
import { BackLink } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { READ_AHEAD_MS } from '#renderer/shell/screens.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Chip } from '#renderer/ui/Chip.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { optionsOf } from '#renderer/ui/Select.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Table, Th } from '#renderer/ui/Table.tsx';
import { formatCredits } from '#shared/schemas/credits.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { agentPath, TextLink } from '../parts.tsx';
import { AgentFigures, Bar, GroupRows, Tile, Tiles, type ShownColumns } from './reportParts.tsx';
import { formatChange, formatPercent, useArmSwitch } from './usageRules.ts';

/**
 * Both the chips and the check of the address read this list, so a period added here becomes
 * selectable and valid in one step.
 */
const PERIODS = optionsOf<ArmPeriod>({
  month: 'This month',
  last_month: 'Last month',
  '90d': 'Last 90 days',
});
/**
 * Keeps the figures of the previous span on screen while those of a new one load. Without the
 * placeholder, each first visit to a period would drop back to the loading rows.
 */
const FRESH = { staleTime: READ_AHEAD_MS, placeholderData: keepPreviousData };

interface Span {
  workspaceId: string;
  period: ArmPeriod;
}

/** What the rooms and agents cost and got done; with an agent in the address, that one alone. */
export function ArmScreen() {
  const { agentId } = useParams();
  useSetPageContext('arm', agentId && 'agent', agentId);
  const workspaceId = useActiveProjectId();
  const [params, setParams] = useSearchParams();
  // Compared with `false` on purpose: while the switch is loading or could not be read, `data` is
  // undefined and the report stays visible.
  const isOff = useArmSwitch().data === false;
  // The address can hold anything, so only a listed value counts: `?period=90d` gives `90d`, while
  // `?period=year` or no period gives `month`.
  const period = PERIODS.find(({ value }) => value === params.get('period'))?.value ?? 'month';
  const span = { workspaceId, period };
  // The back link carries the period unless it is the default, so `90d` leads back to
  // `/arm?period=90d`. Picking a chip replaces the whole query string, which also drops `room` and
  // its highlight, and it replaces the history entry, so Back leaves the screen instead of
  // stepping through periods.
  return (
    <Page
      strip={
        agentId && <BackLink to={period === 'month' ? '/arm' : `/arm?period=${period}`}>Resources</BackLink>
      }
    >
      {agentId ? (
        <AgentHeading {...span} agentId={agentId} />
      ) : (
        <PageHeading title="Resources" subtitle="What each room and each agent cost and got done." />
      )}
      {isOff ? (
        <p className="text-ink-2">
          This report is switched off. Your costs are in Settings, under Cost & Usage.
        </p>
      ) : (
        <>
          <div role="group" aria-label="Period" className="mb-3 flex gap-1">
            {PERIODS.map(({ value, label }) => (
              <Chip
                key={value}
                on={value === period}
                onClick={() => setParams({ period: value }, { replace: true })}
              >
                {label}
              </Chip>
            ))}
          </div>
          {agentId ? (
            <AgentReport {...span} agentId={agentId} />
          ) : (
            <Report {...span} room={params.get('room')} />
          )}
        </>
      )}
    </Page>
  );
}

/**
 * An error takes the place of the loading rows and offers a retry. Both reports return this only
 * while they have no data, so a failed refresh leaves figures that are already loaded on screen.
 */
const Pending = ({ error, refetch }: { error: { message: string } | null; refetch: () => unknown }) => (
  <Sheet>
    {error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />}
  </Sheet>
);

/**
 * `room` is split off before the query, so it never becomes part of the input: pointing out
 * another room needs no new request.
 */
function Report({ room, ...span }: Span & { room: string | null }) {
  const { data, error, refetch } = api.arm.report.useQuery(span, FRESH);
  const isLoaded = data !== undefined;
  // Scrolling has to wait until the rows exist. The effect depends on the flag and not on `data`,
  // so a background refresh does not pull the reader back to the room. The id must match the one
  // that `GroupRows` sets.
  useEffect(() => {
    if (isLoaded && room) document.getElementById(`arm-group-${room}`)?.scrollIntoView({ block: 'center' });
  }, [isLoaded, room]);
  if (!data) return <Pending error={error} refetch={refetch} />;
  const { totals, groups, range } = data;
  // An optional column appears once at least one group has something for it. The header cells here
  // and the body cells in `GroupRows` follow the same flags; if they disagreed, the figures would
  // slide under the wrong headings.
  const shows = {
    asked: groups.some(({ asked }) => asked > 0),
    costEach: groups.some(({ costPerOutcomeUsd }) => costPerOutcomeUsd !== null),
  };
  // The `true` passed to `formatChange` has no effect here, because it matters only for a null
  // change and that case is handled first. A change of 12 reads "Up 12% on the period before". The
  // check on started jobs keeps the bar from dividing zero by zero.
  return (
    <>
      <Tiles>
        <Tile
          label={`Spent, ${range.label}`}
          value={formatCredits(totals.costUsd)}
          detail={
            totals.changePct === null
              ? 'Nothing earlier to compare with'
              : `${formatChange(totals.changePct, true).text} on the period before`
          }
        />
        <Tile
          label="Jobs finished"
          value={totals.jobsFinished}
          detail={`${totals.jobsStarted.toLocaleString()} started`}
        />
        <Tile label="Finished cleanly" value={formatPercent(totals.jobsClean, totals.jobsStarted)}>
          {totals.jobsStarted > 0 && <Bar fraction={totals.jobsClean / totals.jobsStarted} />}
        </Tile>
        <Tile label="Asked you" value={totals.asked} />
      </Tiles>
      <Sheet className="@container mt-4 overflow-x-auto">
        {groups.length === 0 ? (
          <EmptyState
            icon={Gauge}
            title="No usage in this period"
            text="Once an agent has chatted or run a job, its cost and its results show here."
          />
        ) : (
          <Table aria-label="Usage by room and agent" className="min-w-182">
            <thead>
              <tr>
                <Th>Room or agent</Th>
                <Th figures className="w-28">
                  Cost
                </Th>
                <Th figures className="w-22">
                  Finished
                </Th>
                <Th figures className="w-16">
                  Clean
                </Th>
                {shows.asked && (
                  <Th figures className="w-16">
                    Asked
                  </Th>
                )}
                <Th className="w-40 @max-[56rem]:w-36">Outcome</Th>
                {shows.costEach && (
                  <Th figures className="w-22">
                    Cost each
                  </Th>
                )}
                <Th className="w-50 @max-[56rem]:w-26">Trend</Th>
              </tr>
            </thead>
            <Groups groups={groups} room={room} shows={shows} />
          </Table>
        )}
      </Sheet>
    </>
  );
}

const GROUPS_IN_VIEW = 5;

interface GroupsProps {
  /**
   * Taken from the props of `GroupRows`, so the two cannot drift apart.
   */
  groups: ComponentProps<typeof GroupRows>['group'][];
  /** The one that the address leads to. */
  room: string | null;
  shows: ShownColumns;
}

/** What fills the window is drawn before what lies below it. */
function Groups({ groups, room, shows }: GroupsProps) {
  // With 12 groups, the first render draws 5 and a deferred one draws all 12. When a room is asked
  // for there is no initial value, so every group is drawn at once; otherwise the scroll in
  // `Report` could look for a row that is not there yet.
  const drawn = useDeferredValue(groups.length, room === null ? GROUPS_IN_VIEW : undefined);
  return groups
    .slice(0, drawn)
    .map((group) => (
      <GroupRows
        key={group.id}
        group={group}
        highlighted={room !== null && group.programId === room}
        shows={shows}
      />
    ));
}

/** The assistant and agents that were deleted have no record: only the report knows their names. */
function AgentHeading({ agentId, ...span }: Span & { agentId: string }) {
  // Undefined means still loading, null means there is no record. Only null enables the report
  // query below, so an agent with a record costs one request.
  const { data: agent } = api.agents.getById.useQuery({ id: agentId, workspaceId: span.workspaceId });
  const { data: report } = api.arm.report.useQuery(span, { enabled: agent === null });
  // The record wins over the report's row. Until either one is found, the heading falls back to
  // "Agent" without a subtitle.
  const known =
    agent ?? report?.groups.flatMap(({ agents }) => agents).find((row) => row.agentId === agentId);
  // The link needs a record to open, and system agents get none even when they have one.
  return (
    <PageHeading
      title={known?.name ?? 'Agent'}
      subtitle={known?.role}
      actions={agent && !isSystemAgentId(agentId) && <TextLink to={agentPath(agentId)}>Open agent</TextLink>}
    />
  );
}

function AgentReport(input: Span & { agentId: string }) {
  const { data, error, refetch } = api.arm.agent.useQuery(input, FRESH);
  if (!data) return <Pending error={error} refetch={refetch} />;
  return <AgentFigures report={data} note={`${data.range.label}; the last week may be partial.`} />;
}
