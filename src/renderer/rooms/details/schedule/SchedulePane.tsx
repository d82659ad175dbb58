import { useState } from 'react';
import { Link } from 'react-router';
import { cronInWords } from '#renderer/playbooks/schedule/describeTrigger.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { formatTimeAgo, timeUntil } from '#renderer/ui/formatTimeAgo.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import { useRoomEmailChannel } from '../../wall/useRoomEmailChannel.ts';
import type { Machinery } from '../crewRows.ts';
import { FRESH, OpenLink, Problem, Row, Rows, Section, Warning } from '../paneParts.tsx';
import { ExpenseSettings } from './ExpenseSettings.tsx';
import { ResponsibilityRows } from './ResponsibilityRows.tsx';
import { RoomBackgroundSettings } from './RoomBackgroundSettings.tsx';

interface PaneProps {
  machinery: Machinery | undefined;
}

/** Everything that makes the room work by itself. */
export function SchedulePane({ machinery, job }: PaneProps & { job: string | undefined }) {
  const { view, moduleActive } = useRoom();
  return (
    <>
      <RoomPauseRow machinery={machinery} />
      {moduleActive && view.Settings && <view.Settings />}
      <ExpenseSettings />
      <RoomBackgroundSettings isRoomPaused={Boolean(machinery?.paused)} />
      <RoomScheduleChannels />
      <ResponsibilityRows machinery={machinery} openJob={job} />
      <DireviPane machinery={machinery} />
    </>
  );
}

function RoomPauseRow({ machinery }: PaneProps) {
  const { key, program } = useRoom();
  const charter = api.programs.getCharter.useQuery(key, FRESH).data;
  const [isAsking, setAsking] = useState(false);
  const change = api.programs.setProgramPaused.useMutation({
    onSuccess: useRefreshRoom(),
    onSettled: () => setAsking(false),
  });
  return (
    <div className="space-y-2">
      {(machinery?.paused ?? charter?.pausedAt) ? (
        <Warning
          action={
            <Button
              size="sm"
              pending={change.isPending}
              onClick={() => change.mutate({ ...key, paused: false })}
            >
              Resume
            </Button>
          }
        >
          <strong className="font-semibold">Room paused.</strong> Schedules hold until you resume.
        </Warning>
      ) : (
        <div className="flex items-center gap-2 rounded-2 bg-well py-1.5 pr-1.5 pl-3">
          <span className="size-2 rounded-full bg-done-ink" />
          <p className="flex-1 font-semibold">Room is active</p>
          <Button size="sm" onClick={() => setAsking(true)}>
            Pause room
          </Button>
        </div>
      )}
      <Problem of={change.error} />
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={`Pause ${program.name}?`}
        description="Scheduled work holds until you resume — your on/off choices are kept exactly as they are, and anything already running finishes normally."
        confirmLabel="Pause"
        pending={change.isPending}
        onConfirm={() => change.mutate({ ...key, paused: true })}
      />
    </div>
  );
}

function RoomScheduleChannels() {
  const { program, workspaceId, wall } = useRoom();
  const email = useRoomEmailChannel(program, workspaceId);
  if (!email || email.kind === 'unavailable') return null;
  return (
    <Section title="Channels">
      <Rows>
        <Row
          title="Email"
          hint={
            email.setUp
              ? 'This room has an address of its own.'
              : 'Give this room an address that people can write to.'
          }
        >
          <Link
            replace
            to="?wall=channels"
            className={buttonStyles({ size: 'sm' })}
            onClick={() => wall.setOpen(true)}
          >
            {email.setUp ? 'Manage email' : 'Set up email'}
          </Link>
        </Row>
      </Rows>
    </Section>
  );
}

type Workflow = Machinery['specialists'][number];

function DireviPane({ machinery }: PaneProps) {
  useMinute();
  const { key } = useRoom();
  const adopted = api.programs.roomBackground.useQuery(key).data?.adoptedWorkflowIds ?? [];
  if (!machinery) return null;
  const workflows = [...machinery.personas.flatMap((persona) => persona.workflows), ...machinery.specialists];
  if (workflows.length === 0) return null;
  function whenOf({ playbookId, trigger, scheduleEnabled, nextRunEstimate }: Workflow): string {
    if (adopted.includes(playbookId) && !scheduleEnabled) return 'Runs with the background checks';
    if (!trigger?.schedule) return 'No schedule';
    if (!scheduleEnabled) return 'Schedule is off';
    return (
      cronInWords(trigger.schedule) +
      (nextRunEstimate && !machinery?.paused ? ` · next ${timeUntil(nextRunEstimate)}` : '')
    );
  }
  return (
    <Section title="Workflows">
      <Rows>
        {workflows.map((workflow) => (
          <WorkflowRow key={workflow.playbookId} workflow={workflow} when={whenOf(workflow)} />
        ))}
      </Rows>
    </Section>
  );
}

function WorkflowRow({
  workflow: { playbookId, name, lastCompleted, lastAttempt },
  when,
}: {
  workflow: Workflow;
  when: string;
}) {
  useMinute();
  const { workspaceId } = useRoom();
  const utils = api.useUtils();
  const start = api.runs.start.useMutation({
    onSuccess: () => Promise.all([utils.runs.list.invalidate(), utils.programs.machinery.invalidate()]),
  });
  const last =
    lastAttempt?.status === 'failed'
      ? `failed ${formatTimeAgo(lastAttempt.at)}`
      : lastCompleted && `last ran ${formatTimeAgo(lastCompleted.at)}`;
  return (
    <Row title={name} hint={[when, last].filter(Boolean).join(' · ')} below={<Problem of={start.error} />}>
      <span role="status" className="text-small text-ink-2">
        {start.isSuccess && 'Started'}
      </span>
      <Button
        size="sm"
        aria-label={`Run now: ${name}`}
        pending={start.isPending}
        onClick={() => start.mutate({ workspaceId, playbookId })}
      >
        Run now
      </Button>
      <OpenLink to={`/playbooks/${encodeURIComponent(playbookId)}`} label="Edit" of={name} />
    </Row>
  );
}
