import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import type { RoomJobRecord, RoomJobRun } from '#shared/rooms/index.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { activityStatusVariant, triggerLabel } from '../activity/activityWords.ts';
import { localTime, Note, Problem, WATCHED } from '../paneParts.tsx';

const LABELS: Record<string, string | undefined> = {
  completed: 'Done',
  failed: 'Failed',
  completed_with_errors: 'Done with issues',
  cancelled: 'Stopped',
  interrupted: 'Interrupted',
  running: 'Working',
  step_running: 'Working',
  queued: 'Queued',
  claimed: 'Starting',
  awaiting_input: 'Needs you',
  awaiting_approval: 'Needs you',
  awaiting_step_advance: 'Needs you',
  paused: 'Paused',
  skipped: 'Skipped',
};

/** Who has worked a job, and its latest runs. */
export function RoomJobRecordView({ jobId }: { jobId: string }) {
  const { key } = useRoom();
  const { data, error } = api.programs.roomJobRecord.useQuery({ ...key, jobId }, WATCHED);
  if (error) return <Problem of={error} />;
  return data ? <RoomJobRecordBody record={data} /> : <Note>Loading…</Note>;
}

const RoomJobRecordBody = ({
  record: { owner, handovers, pendingHandover, runs, moreRuns },
}: {
  record: RoomJobRecord;
}) => (
  <div className="space-y-1">
    <p>
      Worked by {owner.name}
      {handovers.length > 0 &&
        ` · ${handovers.map(({ from, at }) => `from ${from.name} ${localTime(at)}`).join(', ')}`}
    </p>
    {pendingHandover && (
      <Note>
        Handed over from {pendingHandover.from.name}; {pendingHandover.to.name} takes over from the next run.
      </Note>
    )}
    {runs.length === 0 && <Note>No runs yet.</Note>}
    {runs.map((run) => (
      <RoomJobRunView key={run.runId} run={run} />
    ))}
    {moreRuns && <Note>Older runs are in Activity.</Note>}
  </div>
);

function RoomJobRunView({ run }: { run: RoomJobRun }) {
  const { input, output, error, files, cards, status } = run;
  const label = LABELS[status] ?? status;
  const isBlank = !input && !output && !error && files.length + cards.length === 0;
  return (
    <Disclosure
      contentClassName="space-y-1 pb-2 wrap-anywhere"
      label={
        <>
          {localTime(run.startedAt)} · {triggerLabel(run.triggerKind)} · {run.agent?.name ?? 'No agent'}
          <StatusPill variant={activityStatusVariant(label)} label={label} />
          {run.costUsd > 0 && <span className="text-money-ink">{formatCredits(run.costUsd)}</span>}
        </>
      }
    >
      {input && (
        <>
          <h4 className="kind">Asked</h4>
          <p className="whitespace-pre-wrap">{input}</p>
        </>
      )}
      {output && (
        <>
          <h4 className="kind">Said</h4>
          <p className="line-clamp-6 whitespace-pre-wrap">{output}</p>
        </>
      )}
      {error && <p className="text-failed-ink">{error}</p>}
      {files.length > 0 && <h4 className="kind">Files</h4>}
      {files.map(({ id, name }) => (
        <Link key={id} to={`/artifacts/${encodeURIComponent(id)}`} className="block w-fit underline">
          {name}
        </Link>
      ))}
      {cards.length > 0 && <h4 className="kind">Cards</h4>}
      {cards.map(({ id, title }) => (
        <p key={id}>{title}</p>
      ))}
      {isBlank && <Note>Nothing recorded for this run.</Note>}
    </Disclosure>
  );
}
