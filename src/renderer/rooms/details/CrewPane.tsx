/*
 * Lists who works in a room and lets the owner add or remove agents. The rows come from crewRows,
 * which receives the machinery passed in as a prop; runs and requests from elsewhere only decide
 * whether a row is marked as working. Adding and removing go through mutations that refresh the
 * room afterwards. Clicking a row opens its first agent, so the controls inside a row have to be
 * told apart from the row itself.
 */
import { Link, useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useRuns } from '#renderer/shell/runs/useRuns.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import { personaLook } from '#renderer/ui/personas.ts';
import { RoomTile } from '#renderer/ui/RoomTile.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { useRoom } from '../screen/roomContext.ts';
import { useRefreshRoom } from '../setup/useRefreshRoom.ts';
import { crewRows, PERSONA_KEY, type CrewRow, type Machinery } from './crewRows.ts';
import {
  AddDoor,
  DASHED,
  Note,
  OpenLink,
  PaneLoading,
  Problem,
  Row,
  RowMenu,
  Rows,
  Section,
} from './paneParts.tsx';

/**
 * The id is encoded because it becomes one segment of the path, where a slash would otherwise
 * split it.
 */
const agentAddress = (id = '') => `/agents/${encodeURIComponent(id)}`;

/** One agent of the row's own name would only repeat it. */
const shownAgents = ({ agents, name }: CrewRow) =>
  agents.length === 1 && agents[0]?.agentName === name ? [] : agents;

/**
 * Builds the part of the hint that names the agents behind a row, or null when that would only
 * repeat the row's name. Several agents each get a link, since a click on the row opens only the
 * first; a single one stays plain text. The closing dot is added only if a role follows.
 */
function agentLine(row: CrewRow) {
  const agents = shownAgents(row);
  if (agents.length === 0) return null;
  return (
    <>
      {row.key.startsWith(PERSONA_KEY) && 'Runs as '}
      {agents.map(({ agentId, agentName }, place) => (
        <span key={agentId}>
          {place > 0 && ', '}
          {agents.length > 1 ? (
            <Link to={agentAddress(agentId)} className="underline">
              {agentName}
            </Link>
          ) : (
            agentName
          )}
        </span>
      ))}
      {row.role && ' · '}
    </>
  );
}

export function CrewPane({ machinery }: { machinery: Machinery | undefined }) {
  useMinute();
  const { key, workspaceId, program, requests } = useRoom();
  const navigate = useNavigate();
  const refresh = useRefreshRoom();
  // Runs and agents fall back to empty lists while loading, so the crew can be drawn before they
  // arrive: rows then show no working run, and the menu for adding a teammate is absent.
  const runs = useRuns() ?? [];
  const agents = api.agents.list.useQuery({ workspaceId }).data ?? [];
  const add = api.programs.addCrewMember.useMutation({ onSuccess: refresh });
  const remove = api.programs.removeCrewMember.useMutation({ onSuccess: refresh });
  // This return stands after the hooks because React needs them called in the same order on each
  // render, with or without machinery.
  if (!machinery) return <PaneLoading />;

  const rows = crewRows(machinery, program.contributingPackIds.length > 0);
  // Offers the workspace's agents that are neither system agents nor already in the crew, so
  // nobody can be added twice from this menu.
  const others = agents.filter(
    ({ id }) => !isSystemAgentId(id) && !machinery.crew.some(({ agentId }) => agentId === id),
  );
  // A row is working if an active run belongs to one of its workflows, or if a request in the
  // state 'working' is being carried out by one of its agents. Both are needed: a run is matched
  // by playbook, a request by actor, and a request without an execution matches no agent that has
  // an id.
  const workingNow = (row: CrewRow) =>
    runs.some(
      ({ playbookId, status }) => row.workflowIds.includes(playbookId) && ACTIVE_RUN_STATUSES.has(status),
    ) ||
    requests.some(
      ({ state, execution }) =>
        state === 'working' && row.agents.some(({ agentId }) => agentId === execution?.actor.id),
    );

  return (
    <Section title="Crew" hint={rows.length > 0 && 'Who works in this room.'}>
      {rows.length === 0 && <Note>Nobody works in this room yet. Add a teammate.</Note>}
      <Rows>
        {rows.map((row) => {
          // The row's click, its Edit link and its removal all use the first agent, even when the
          // row stands for several.
          const agentId = row.agents[0]?.agentId ?? '';
          const isWorking = workingNow(row);
          const line = agentLine(row);
          return (
            <Row
              key={row.key}
              className="cursor-pointer hover:bg-hover"
              onClick={({ target }) => {
                // Clicks on links, buttons and menus have their own effect and must not also open
                // the agent. The menu role is in the list because React passes events up the
                // component tree, so a click in the row's menu can reach this handler even if the
                // menu is drawn elsewhere in the page.
                if (target instanceof Element && !target.closest('a, button, [role=menu]'))
                  void navigate(agentAddress(agentId));
              }}
              mark={<RoomTile {...personaLook(row)} />}
              title={
                <span className="flex items-center gap-1.5">
                  {row.name}
                  <span
                    className={cn(
                      'size-2 shrink-0 rounded-full border',
                      isWorking ? 'border-running-ink bg-running-ink' : 'border-edge',
                    )}
                  />
                </span>
              }
              hint={
                <>
                  <p>
                    {line}
                    {row.role}
                    {(line || row.role) && ' · '}
                    {isWorking ? (
                      <span className="font-medium text-running-ink">working now</span>
                    ) : row.lastCompletedAt ? (
                      `last active ${formatTimeAgo(row.lastCompletedAt)}`
                    ) : (
                      'standing by'
                    )}
                  </p>
                  {row.responsibilities.length > 0 && (
                    <p className="text-small">Owns: {row.responsibilities.join(', ')}</p>
                  )}
                </>
              }
            >
              {row.removable && (
                <RowMenu lead="More" label={row.name}>
                  <MenuItem
                    destructive
                    disabled={remove.isPending}
                    onSelect={() => remove.mutate({ ...key, agentId })}
                  >
                    Remove from room
                  </MenuItem>
                </RowMenu>
              )}
              <OpenLink to={agentAddress(agentId)} label="Edit" of={row.name} />
            </Row>
          );
        })}
      </Rows>
      <Problem of={remove.error} />
      <div className="flex gap-2">
        {others.length > 0 && (
          <Menu
            trigger={
              <Button size="sm" className={DASHED} pending={add.isPending}>
                + Add a teammate
              </Button>
            }
          >
            {others.map(({ id, name }) => (
              <MenuItem key={id} onSelect={() => add.mutate({ ...key, agentId: id })}>
                {name}
              </MenuItem>
            ))}
          </Menu>
        )}
        <AddDoor
          external
          to={`/agents/new?addToProgram=${encodeURIComponent(program.id)}`}
          label="New agent for this room"
        />
      </div>
      <Problem of={add.error} />
    </Section>
  );
}
