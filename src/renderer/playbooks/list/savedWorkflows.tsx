/*
 * Draws saved workflows either as a grid of cards or as a table with resizable columns. Both take
 * the same props and share the small pieces for name, agent, trigger and last run, so a change to
 * one of these shows in both. The caller hands over the workflows already filtered, sorted and
 * cut, along with functions that look up a workflow's start and build its buttons. Column widths
 * live in the table alone, through useColumnWidths.
 */
import type { inferRouterOutputs } from '@trpc/server';
import { Clock, Hand } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import type { AppRouter } from '#main/router/index.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { PlaybookAvatar } from '../PlaybookAvatar.tsx';
import { playbookPath } from '../PlaybooksLayout.tsx';
import { describeTrigger } from '../schedule/describeTrigger.ts';
import { nextRunInWords } from '../schedule/nextRunInWords.ts';
import type { AgentsMap } from '../useAgentsMap.ts';
import { COL_ORDER, useColumnWidths, type ColKey } from './columnWidths.ts';

/**
 * Derived from the router's output, so a change to what the list procedure returns surfaces here
 * as a type error.
 */
export type ListedPlaybook = inferRouterOutputs<AppRouter>['playbooks']['list'][number];

/**
 * Undefined stands for a workflow without a matching job, or for jobs that have not loaded yet.
 */
type Start = inferRouterOutputs<AppRouter>['jobs']['list'][number]['trigger'] | undefined;

interface SavedWorkflowsProps {
  playbooks: readonly ListedPlaybook[];
  agentsMap: AgentsMap;
  /** Also that of an automation which starts the workflow. */
  startOf: (playbook: ListedPlaybook) => Start;
  actionsOf: (playbook: ListedPlaybook) => ReactNode;
}

/**
 * A description that merely repeats the name is left out, but its paragraph stays: its automatic
 * bottom margin pushes agent, trigger and buttons down, so they line up across cards of unequal
 * text.
 */
export function PlaybooksGrid({ playbooks, agentsMap, startOf, actionsOf }: SavedWorkflowsProps) {
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(18rem,1fr))] gap-3">
      {playbooks.map((playbook) => (
        <Sheet key={playbook.id} data-row className="flex flex-col gap-2 p-4 pb-3 text-ui hover:bg-hover">
          <div className="flex items-center gap-2.5 text-body">
            <PlaybookAvatar name={playbook.name} />
            <Name {...playbook} />
          </div>
          <p className="mb-auto line-clamp-2 text-ink-2">
            {playbook.description !== playbook.name && playbook.description}
          </p>
          <Agent agent={agentsMap.get(playbook.defaultAgentId ?? '')} />
          <Trigger {...playbook} start={startOf(playbook)} />
          <div className="mt-1 flex items-center justify-between gap-2">
            <LastRun {...playbook} />
            {actionsOf(playbook)}
          </div>
        </Sheet>
      ))}
    </div>
  );
}

const HEADS: Record<ColKey, string> = {
  name: 'Workflow',
  agent: 'Agent',
  trigger: 'Trigger',
  lastRun: 'Last run',
};
/**
 * Pixels per key press. Other keys, such as Tab, give 0, which leaves the widths as they are.
 */
const NUDGES: Record<string, number> = { ArrowLeft: -16, ArrowRight: 16 };

/** Its children are rows that stand before the workflows. */
export function PlaybookListTable({
  playbooks,
  agentsMap,
  startOf,
  actionsOf,
  children,
}: SavedWorkflowsProps & { children?: ReactNode }) {
  // Held here and not in the view, so a drag renders the table again without the search and
  // filters around it.
  const { widths, startColResize, nudge } = useColumnWidths();
  // The headings follow COL_ORDER, but the cells below are written out by hand in the same order.
  // Whoever reorders or adds a column must change these cells too, and the column span of the
  // setup rows passed as children. The Actions column has no stored width and no handle.
  return (
    <Sheet className="overflow-x-auto">
      <Table aria-label="Workflows" className="[&_td]:h-12">
        <thead>
          <tr>
            {COL_ORDER.map((key) => (
              <Th key={key} className="relative" style={{ width: widths[key] }}>
                {HEADS[key]}
                <button
                  type="button"
                  aria-label={`Resize the column ${HEADS[key]} with the arrow keys`}
                  className="absolute inset-y-2 -right-1.5 z-1 w-3 cursor-col-resize before:mx-auto before:block before:h-full before:w-px before:bg-line hover:before:bg-edge"
                  onPointerDown={(event) => startColResize(key, event)}
                  onKeyDown={(event) => nudge(key, NUDGES[event.key] ?? 0)}
                />
              </Th>
            ))}
            <Th>
              <span className="sr-only">Actions</span>
            </Th>
          </tr>
        </thead>
        <tbody>
          {children}
          {playbooks.map((playbook) => (
            <tr key={playbook.id} className="relative hover:bg-hover">
              <Td>
                <div className="flex items-center gap-2.5">
                  <PlaybookAvatar name={playbook.name} size="sm" />
                  <Name {...playbook} />
                </div>
              </Td>
              <Td>
                <Agent agent={agentsMap.get(playbook.defaultAgentId ?? '')} />
              </Td>
              <Td>
                <Trigger {...playbook} start={startOf(playbook)} />
              </Td>
              <Td>
                <LastRun {...playbook} />
              </Td>
              <Td className="pl-0 last:pr-2">{actionsOf(playbook)}</Td>
            </tr>
          ))}
        </tbody>
      </Table>
    </Sheet>
  );
}

/** Stretched over its card or row, which opens as a whole. */
const Name = ({ id, name }: ListedPlaybook) => (
  <Link
    to={playbookPath(id)}
    title={name}
    className="min-w-0 rounded-1 font-semibold after:absolute after:inset-0"
  >
    <span className="line-clamp-2 wrap-anywhere">{name}</span>
  </Link>
);

/**
 * Takes undefined for a workflow without an agent or with one missing from the map, and then shows
 * "No agent" without an avatar.
 */
const Agent = ({ agent }: { agent: ReturnType<AgentsMap['get']> }) => (
  <span className="flex items-center gap-2 text-ink-2">
    {agent && <AgentAvatar name={agent.name} avatar={agent.avatar} size="xs" decorative />}
    <span className="truncate">{agent?.name ?? 'No agent'}</span>
  </span>
);

interface TriggerProps extends ListedPlaybook {
  start: Start;
}

function Trigger({ trigger, recurrencePausedAt, start }: TriggerProps) {
  const own = describeTrigger(trigger);
  // The workflow's own trigger wins when it is active or when there is no job. A workflow with an
  // inactive trigger that a job starts takes the job's label and state, so it doesn't look manual.
  const { label, active } = own.active || !start ? own : start;
  // The pause replaces the label only while the trigger counts as active, and the clock stays. The
  // next run is read from the job even when the label is the workflow's own.
  return (
    <span className="flex items-center gap-2 text-ink-2">
      {active ? <Clock /> : <Hand />}
      <span className="min-w-0">
        <span className="line-clamp-2">
          {active && recurrencePausedAt ? 'Paused after failed runs' : label}
        </span>
        {start?.nextRunAt && (
          <span className="block text-small text-ink-3">{nextRunInWords(start.nextRunAt)}</span>
        )}
      </span>
    </span>
  );
}

/**
 * Without a last run there is neither status nor time to show, so a plain text takes their place.
 */
const LastRun = ({ lastRun }: ListedPlaybook) => (
  <span className="flex min-w-0 flex-wrap items-center gap-x-2 text-small text-ink-2">
    {lastRun ? (
      <>
        <RunStatusPill status={lastRun.status} hasHeldBack={lastRun.hasHeldBack} />
        <RelativeTime iso={lastRun.startTime} />
      </>
    ) : (
      'No recent run'
    )}
  </span>
);
