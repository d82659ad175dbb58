/*
 * Draws the agents as a table that can be sorted by name or by last run. The chosen order is its
 * only state; the agents and everything done to them belong to the parent, whose callbacks pass
 * through the table to each row. The column of special settings is there only if at least one
 * agent has some, so the heading and the rows take that decision from the same value.
 */
import type { inferRouterOutputs } from '@trpc/server';
import {
  ArrowDown,
  ArrowUp,
  Copy,
  Ellipsis,
  History,
  MessageSquare,
  Power,
  Share2,
  Trash2,
} from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import type { AppRouter } from '#main/router/index.ts';
import { modelDisplayName } from '#renderer/chat/composer/modelChoices.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { countOf } from '#shared/countOf.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import { agentPath, AgentStatus } from '../parts.tsx';

export type ListedAgent = inferRouterOutputs<AppRouter>['agents']['list'][number];
/**
 * All six are required, and each gets the whole agent. The table spreads them on to Row, so a new
 * action needs a name here and a control there.
 */
type Actions = Record<
  'onToggleStatus' | 'onDuplicate' | 'onShare' | 'onDelete' | 'onChat' | 'onHistoryClick',
  (agent: ListedAgent) => void
>;

/**
 * Each comparison is ascending; the table turns it round for descending.
 */
const ORDERS = {
  // With base sensitivity 'anna' and 'Anna' are equal, and equal names keep the order in which
  // they came.
  name: (one: ListedAgent, other: ListedAgent) =>
    one.name.localeCompare(other.name, undefined, { sensitivity: 'base' }),
  // Times are compared as text, which gives the order in time as long as they share one ISO
  // format. An agent without a run counts as '', so it comes first when ascending and last when
  // descending.
  lastRun: (one: ListedAgent, other: ListedAgent) =>
    (one.lastRun?.startTime ?? '').localeCompare(other.lastRun?.startTime ?? ''),
};
type Column = keyof typeof ORDERS;

export function AgentListTable({ agents, ...actions }: { agents: ListedAgent[] } & Actions) {
  // Undefined until a heading is clicked, which leaves the agents in the order given. No click
  // leads back to that order.
  const [sort, setSort] = useState<{ column: Column; descending: boolean }>();
  // toSorted makes a copy, so the parent's array is left as it was. An in-place sort would change
  // the prop.
  const sorted = sort
    ? agents.toSorted((one, other) => ORDERS[sort.column](one, other) * (sort.descending ? -1 : 1))
    : agents;
  // ownSettings gives '' for an agent with nothing special, which counts as false here.
  const areSet = agents.some(ownSettings);
  function sortable(column: Column, label: string, width: string) {
    const isSorted = sort?.column === column;
    // Worked out for unsorted columns too, where `isSorted` keeps both the arrow and `aria-sort`
    // away. The first click on a column sorts ascending, the second descending, the third
    // ascending again; moving to another column starts with ascending.
    const [Arrow, direction] = sort?.descending
      ? [ArrowDown, 'descending' as const]
      : [ArrowUp, 'ascending' as const];
    return (
      <Th className={width} aria-sort={isSorted ? direction : undefined}>
        <button
          type="button"
          className="kind flex h-6 items-center gap-1 rounded-1 hover:text-ink"
          onClick={() => setSort({ column, descending: isSorted && !sort.descending })}
        >
          {label}
          {isSorted && <Arrow className="size-3!" />}
        </button>
      </Th>
    );
  }
  return (
    <Table aria-label="Agents">
      <thead>
        <tr>
          {sortable('name', 'Agent', 'w-52.5')}
          <Th className="w-25">Status</Th>
          {sortable('lastRun', 'Last Run', 'w-50')}
          {areSet && <Th>Set differently</Th>}
          <Th figures className="w-30">
            <span className="sr-only">Actions</span>
          </Th>
        </tr>
      </thead>
      <tbody>
        {sorted.map((agent) => (
          <Row key={agent.id} agent={agent} showsSettings={areSet} {...actions} />
        ))}
      </tbody>
    </Table>
  );
}

/** What sets the agent apart; most are left as they came. */
const ownSettings = ({ preferredModel, tools, planApproval, maxCostPerRun }: ListedAgent): string =>
  [
    preferredModel && modelDisplayName(preferredModel),
    tools.length > 0 && `Only ${countOf(tools.length, 'tool')}`,
    planApproval === 'require_approval' && 'Plans need approval',
    maxCostPerRun && `Up to ${formatCredits(maxCostPerRun)} a run`,
  ]
    .filter(Boolean)
    .join(' · ');

/**
 * The name's link is stretched over the whole row by its `after:` layer, measured from the
 * `relative` row. The chat and menu buttons are `relative` as well, to lie above that layer;
 * another control in the row needs the same, or a click on it would open the profile.
 */
function Row({ agent, showsSettings, ...on }: { agent: ListedAgent; showsSettings: boolean } & Actions) {
  const { name, role, lastRun } = agent;
  // Any other status counts as inactive: chat is disabled and the menu offers 'Make active'.
  const isActive = agent.status === 'active';
  return (
    <tr className="relative hover:bg-hover">
      <Td className="h-12">
        <div className="flex items-center gap-2.5">
          <AgentAvatar avatar={agent.avatar} name={name} decorative />
          <div className="grid min-w-0">
            <Link
              to={agentPath(agent.id)}
              title={name}
              className="truncate font-semibold after:absolute after:inset-0"
            >
              {name}
            </Link>
            <span className="truncate text-small text-ink-2">{role}</span>
          </div>
        </div>
      </Td>
      <Td>
        <AgentStatus status={agent.status} />
      </Td>
      <Td className="text-ink-2">
        {lastRun ? (
          <>
            <p className="truncate text-ink">{lastRun.playbookName}</p>
            <RunStatusPill status={lastRun.status} hasHeldBack={lastRun.hasHeldBack} />{' '}
            <RelativeTime iso={lastRun.startTime} className="text-small" />
          </>
        ) : (
          'No runs yet'
        )}
      </Td>
      {showsSettings && (
        <Td className="text-ink-2">
          <p className="line-clamp-2">{ownSettings(agent)}</p>
        </Td>
      )}
      <Td figures>
        <IconButton
          icon={MessageSquare}
          label={`Chat with ${name}`}
          disabled={!isActive}
          className="on-approach relative"
          onClick={() => on.onChat(agent)}
        />
        <Menu
          align="end"
          trigger={<IconButton icon={Ellipsis} label={`Actions for ${name}`} className="relative" />}
        >
          <MenuItem icon={History} onSelect={() => on.onHistoryClick(agent)}>
            Open history
          </MenuItem>
          <MenuItem icon={Power} onSelect={() => on.onToggleStatus(agent)}>
            {isActive ? 'Make inactive' : 'Make active'}
          </MenuItem>
          <MenuItem icon={Copy} onSelect={() => on.onDuplicate(agent)}>
            Duplicate
          </MenuItem>
          <MenuItem icon={Share2} onSelect={() => on.onShare(agent)}>
            Share
          </MenuItem>
          <MenuSeparator />
          <MenuItem icon={Trash2} destructive onSelect={() => on.onDelete(agent)}>
            Delete
          </MenuItem>
        </Menu>
      </Td>
    </tr>
  );
}
