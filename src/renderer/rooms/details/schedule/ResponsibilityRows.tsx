/*
 * Lists a room's standing jobs with their state, last and next run, and the controls to run,
 * pause, reactivate, reschedule or hand them over. A room without jobs shows what its setup has
 * drafted, with one button to start it all. The jobs are polled, and each mutation refreshes the
 * room when it settles, so rows are drawn from fetched data and keep no copy. Which row is open
 * comes from outside as `openJob`; an open row adds the schedule field and the job's record.
 */
import { useEffect, useRef, useState } from 'react';
import { CadenceFields, useScheduleEditorState } from '#renderer/playbooks/schedule/ScheduleEditor.tsx';
import { buildCronExpression, deriveCadenceFromTrigger } from '#renderer/playbooks/schedule/scheduleState.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import { formatTimeAgo, timeUntil } from '#renderer/ui/formatTimeAgo.ts';
import { MenuItem, MenuLabel } from '#renderer/ui/Menu.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { StatusPill, type StatusVariant } from '#renderer/ui/StatusPill.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import {
  jobCadenceOf,
  type ProgramRoomResponsibilityStatus as Job,
  type ProgramRoomResponsibilityStatus,
} from '#shared/rooms/index.ts';
import { scheduleInWords, USUAL_TIME } from '#shared/workflowSchedule.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import type { Machinery } from '../crewRows.ts';
import { Note, Problem, Row, RowMenu, Rows, Section, Warning, WATCHED } from '../paneParts.tsx';
import { HeldWarning } from './HeldWarning.tsx';
import { RoomJobRecordView } from './RoomJobRecord.tsx';

/**
 * The order is the rule: the first state that applies wins. A blocked job reads "Blocked" even if
 * it is also held, and a job paused on its own reads "Paused" whether or not the room is.
 */
function stateOf(
  { status, scheduleStopped, held }: Job,
  isRoomPaused: boolean,
): { variant: StatusVariant; label: string } {
  if (status === 'blocked') return { variant: 'destructive', label: 'Blocked' };
  if (scheduleStopped) return { variant: 'destructive', label: 'Stopped' };
  if (status === 'paused') return { variant: 'neutral', label: 'Paused' };
  if (held) return { variant: 'warning', label: 'Waiting' };
  // The room's own pause shows only on a job that nothing else stops.
  return isRoomPaused ? { variant: 'warning', label: 'On hold' } : { variant: 'success', label: 'Active' };
}

export function ResponsibilityRows({
  machinery,
  openJob,
}: {
  machinery: Machinery | undefined;
  openJob: string | undefined;
}) {
  const { key } = useRoom();
  // Drafts are offered only once the list has loaded and is empty; while `jobs` is undefined
  // neither drafts nor rows appear.
  const { data: jobs, error } = api.programs.roomResponsibilities.useQuery(key, WATCHED);
  return (
    <Section title="Standing jobs">
      {jobs?.length === 0 && <DraftedJobs />}
      <Rows>
        {jobs?.map((job) => (
          <JobRow key={job.id} job={job} machinery={machinery} isOpen={job.id === openJob} />
        ))}
      </Rows>
      <Problem of={error} />
    </Section>
  );
}

/** What the interview has proposed and not started. */
function DraftedJobs() {
  const { key } = useRoom();
  const onSettled = useRefreshRoom();
  // The default makes loading look like having no drafts, so the note may show briefly first.
  const { data: drafts = [] } = api.programs.draftedRoomJobs.useQuery(key, WATCHED);
  // Called with the room's key alone: it starts the drafts together, not one by one.
  const start = api.programs.startDraftedRoomJobs.useMutation({ onSettled });
  if (drafts.length === 0) return <Note>Jobs that this room takes on in its setup appear here.</Note>;
  return (
    <div className="space-y-2">
      <Rows>
        {drafts.map(({ key: id, title, cadence }) => (
          <Row key={id} title={title} hint={cadence}>
            <StatusPill variant="neutral" label="Not started" />
          </Row>
        ))}
      </Rows>
      <div className="flex items-center gap-3">
        <p className="min-w-0 flex-1 text-ink-2">
          These jobs come from the setup and have not begun. Nothing runs until you start them.
        </p>
        <Button size="sm" variant="accent" pending={start.isPending} onClick={() => start.mutate(key)}>
          Looks good, start
        </Button>
      </div>
      <Problem of={start.error} />
    </div>
  );
}

function JobRow({ job, machinery, isOpen }: { job: Job; machinery: Machinery | undefined; isOpen: boolean }) {
  // The relative times in `facts` are worked out during render, so they move on only when the row
  // renders again.
  useMinute();
  const { key, openDetails } = useRoom();
  const onSettled = useRefreshRoom();
  const pause = api.programs.setRoomResponsibilityPaused.useMutation({ onSettled });
  const reactivate = api.programs.reactivateRoomResponsibility.useMutation({ onSettled });
  const handOver = api.programs.handOverRoomJob.useMutation({ onSettled });
  const run = api.runs.start.useMutation({ onSettled });
  const row = useRef<HTMLLIElement>(null);
  // Runs on mount as well, so a link straight to a job scrolls to it. Depending on `isOpen` alone
  // keeps the polling from pulling the page back to the row.
  useEffect(() => {
    if (isOpen) row.current?.scrollIntoView({ block: 'start' });
  }, [isOpen]);

  const { title, latestRun, nextEligibleAt } = job;
  const input = { ...key, responsibilityId: job.id };
  // An active job whose schedule has stopped does not count as running. Its button therefore says
  // "Resume" and sends `paused: false`, while "Run now", which looks at the status alone, stays
  // available.
  const isRunning = job.status === 'active' && !job.scheduleStopped;
  const action = job.status === 'blocked' ? 'Reactivate' : isRunning ? 'Pause' : 'Resume';
  // The present holder is left out; if nobody else is in the crew, or it has not loaded, the menu
  // is not shown.
  const others = machinery?.crew.filter(({ agentId }) => agentId !== job.accountableAgentId) ?? [];
  // The four actions share one place for errors, and the one submitted last owns it. A failed
  // pause thus disappears as soon as a run is started. An action not yet used has `submittedAt` 0
  // and sorts last.
  const latest = [pause, reactivate, handOver, run].toSorted((a, b) => b.submittedAt - a.submittedAt)[0];
  // Missing facts are falsy and filtered out before joining, so no stray separators remain: a
  // manual job with no description that has never run reads "Scout · When you ask".
  const facts = [
    job.accountableAgentName,
    job.cadence.description || (job.cadence.mode === 'manual' && 'When you ask'),
    latestRun && `last run ${formatTimeAgo(latestRun.claimedAt)}`,
    nextEligibleAt && `next ${timeUntil(nextEligibleAt)}`,
  ];
  return (
    <Row
      ref={row}
      title={
        <button
          type="button"
          aria-expanded={isOpen}
          className="-ml-0.5 flex min-h-6 items-center gap-1 rounded-1 text-left"
          onClick={() => openDetails('direvi', isOpen ? {} : { job: job.id })}
        >
          <Chevron open={isOpen} />
          {title}
        </button>
      }
      hint={facts.filter(Boolean).join(' · ')}
      below={
        <>
          {job.blockedReason && <Warning>{job.blockedReason}</Warning>}
          {job.held && <HeldWarning hold={job.held} />}
          {latestRun?.error && latestRun.error !== job.blockedReason && (
            <p className="line-clamp-3 wrap-anywhere text-failed-ink">Last run: {latestRun.error}</p>
          )}
          <Problem of={latest?.error} />
          {isOpen && (
            <div className="space-y-2 rounded-2 bg-well p-3">
              {job.status !== 'blocked' && <JobSchedule job={job} />}
              <RoomJobRecordView jobId={job.id} />
            </div>
          )}
        </>
      }
    >
      <StatusPill {...stateOf(job, Boolean(machinery?.paused))} />
      {job.status === 'active' && (
        <Button
          size="sm"
          aria-label={`Run now: ${title}`}
          pending={run.isPending}
          onClick={() => run.mutate({ workspaceId: key.workspaceId, playbookId: job.playbookId })}
        >
          Run now
        </Button>
      )}
      <Button
        size="sm"
        className="min-w-18"
        aria-label={`${action} ${title}`}
        pending={pause.isPending || reactivate.isPending}
        onClick={() =>
          job.status === 'blocked' ? reactivate.mutate(input) : pause.mutate({ ...input, paused: isRunning })
        }
      >
        {action}
      </Button>
      {others.length > 0 && (
        <RowMenu label={title}>
          <MenuLabel>Hand over to</MenuLabel>
          {others.map(({ agentId, name }) => (
            <MenuItem
              key={agentId}
              disabled={handOver.isPending}
              onSelect={() => handOver.mutate({ ...key, jobId: job.id, agentId })}
            >
              {name}
            </MenuItem>
          ))}
        </RowMenu>
      )}
    </Row>
  );
}

/**
 * Select values that are not cron expressions. Neither is sent: `ON_REQUEST` is saved as null, and
 * `OTHER` opens the form.
 */
const ON_REQUEST = 'manual';
const OTHER = 'other';
/**
 * Here the cron expression is itself the value, so a stored schedule is recognised only if it is
 * written identically. `0 9 * * 1-5` is nine o'clock from Monday to Friday.
 */
const OPTIONS = [
  { value: ON_REQUEST, label: jobCadenceOf(null).description },
  // What most owners want; any other time is chosen as on a workflow's own page.
  ...['0 * * * *', '0 9 * * 1-5', '0 9 * * *', '0 9 * * 1'].map((cron) => ({
    value: cron,
    label: scheduleInWords(cron),
  })),
  { value: OTHER, label: 'Another time…' },
];

/**
 * Kept outside the component so that its identity is stable. React calls a ref callback again
 * whenever it is a new function, so an inline one would scroll on every edit. On unmount it
 * receives null.
 */
const intoView = (form: HTMLElement | null) => form?.scrollIntoView({ block: 'nearest' });

/** Where a card's "set a schedule" leads. A cadence that is none of the choices shows in its own words. */
function JobSchedule({ job: { id, cadence } }: { job: ProgramRoomResponsibilityStatus }) {
  const { key } = useRoom();
  const [isChoosing, setChoosing] = useState(false);
  // Only success closes the form; after a failure it stays open with the chosen time and the error
  // below.
  const change = api.programs.setRoomJobSchedule.useMutation({
    onSuccess: () => setChoosing(false),
    onSettled: useRefreshRoom(),
  });
  const { schedule: stored } = cadence;
  // Starts the form from the stored schedule, or from daily at the usual time if there is none.
  // The second argument changes with the stored schedule and with opening or closing the form.
  const { state, setState } = useScheduleEditorState(
    {
      cadence: stored
        ? deriveCadenceFromTrigger({ type: 'schedule', enabled: true, schedule: stored })
        : { kind: 'daily', timeOfDay: USUAL_TIME },
    },
    `${stored} ${isChoosing}`,
  );
  // Must stay below the hooks, which have to run in the same order on every render.
  if (cadence.mode === 'event') return null;
  const save = (schedule: string | null) => change.mutate({ ...key, jobId: id, schedule });
  const asStored = cadence.mode === 'manual' ? ON_REQUEST : stored;
  // While saving, the field shows what was sent, with null turned back into `ON_REQUEST`. After a
  // failure it returns to the stored value.
  const current = change.isPending ? (change.variables.schedule ?? ON_REQUEST) : asStored;
  // An empty result may be saved only for the kind `manual`. For the others Save is disabled, or
  // an unfinished time would be sent as no schedule.
  const chosen = buildCronExpression(state);
  return (
    <>
      <label className="flex items-center gap-2">
        Runs
        <Select
          size="sm"
          className="w-56"
          options={OPTIONS}
          placeholder={cadence.description}
          value={isChoosing ? OTHER : (OPTIONS.find(({ value }) => value === current)?.value ?? null)}
          onValueChange={(value) => {
            // Choosing "Another time…" saves nothing yet. Any other choice closes the form and is
            // saved at once, dropping what was entered there.
            setChoosing(value === OTHER);
            if (value !== OTHER) save(value === ON_REQUEST ? null : value);
          }}
        />
      </label>
      {isChoosing && (
        <div ref={intoView} className="grid gap-3 pt-1">
          <CadenceFields state={state} onChange={(patch) => setState({ ...state, ...patch })} />
          <div className="flex gap-2">
            <Button
              size="sm"
              variant="accent"
              disabled={state.kind !== 'manual' && !chosen}
              pending={change.isPending}
              onClick={() => save(chosen)}
            >
              Save
            </Button>
            <Button size="sm" variant="quiet" onClick={() => setChoosing(false)}>
              Cancel
            </Button>
          </div>
        </div>
      )}
      <Problem of={change.error} />
    </>
  );
}
