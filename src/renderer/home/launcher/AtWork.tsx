/*
 * Lists the runs that are active without waiting, each with who does it, what it is and how long
 * it has gone on. The runs decide first whether there is a section at all, and only then are the
 * rooms asked for. A room that matches a run supplies the persona, its look and the place that the
 * row opens. Without a room, the row uses the agent's own name and avatar and opens the run.
 */
import { useNavigate } from 'react-router';
import { Elapsed } from '#renderer/runs/jobs/rows.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useRuns } from '#renderer/shell/runs/useRuns.ts';
import { runNotificationName, runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { personaLook } from '#renderer/ui/personas.ts';
import { RoomTile } from '#renderer/ui/RoomTile.tsx';
import { personaForAgent } from '#shared/rooms/index.ts';
import { ACTIVE_RUN_STATUSES, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { ListRow } from '../widgets/listPieces.tsx';

/** Who works at what now. Nothing while all agents rest. */
export function AtWork() {
  const navigate = useNavigate();
  const workspaceId = useActiveProjectId();
  // The two sets overlap, so a run that is active and also waits is taken out. Until the hook has
  // an answer the list is empty, which looks the same as nobody working.
  const runs = (useRuns() ?? []).filter(
    ({ status }) => ACTIVE_RUN_STATUSES.has(status) && !WAITING_RUN_STATUSES.has(status),
  );
  // This hook has to stand above the early return, as React needs the same hooks on each render.
  // Rows do not wait for the rooms: they show the agent's name first and change to the persona
  // when the rooms arrive.
  const { data: rooms } = api.programs.list.useQuery({ workspaceId }, { enabled: runs.length > 0 });
  if (runs.length === 0) return null;
  return (
    <section aria-label="At work">
      <h2 className="mb-1 text-title">At work</h2>
      <ul>
        {runs.map((run) => {
          const { id, agentId, agentName, agentAvatar, inputs, status, startTime } = run;
          // A run without a room id, or with one that is not in the list, leaves both `room` and
          // `persona` unset.
          const room = rooms?.find((one) => one.id === inputs?.roomProgramId);
          const persona = room && personaForAgent({ id: agentId, name: agentName }, room);
          const name = persona?.name ?? agentName;
          const task = runNotificationName(run);
          return (
            <ListRow
              key={id}
              leading={
                persona ? (
                  <RoomTile {...personaLook(persona)} className="mt-4" />
                ) : (
                  <AgentAvatar decorative avatar={agentAvatar} name={name} className="mt-4" />
                )
              }
              title={
                <>
                  <b className="font-medium">{name}</b>
                  {room && ` in ${room.name}`}
                </>
              }
              meta={
                <span title={task} className="truncate text-running-ink">
                  {task}
                </span>
              }
              trailing={status === 'queued' ? 'Starts soon' : <Elapsed since={startTime} />}
              onOpen={() => void navigate(room?.route ?? runNotificationUrl(run))}
            />
          );
        })}
      </ul>
    </section>
  );
}
