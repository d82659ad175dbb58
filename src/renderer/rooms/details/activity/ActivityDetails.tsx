/*
 * Renders the page that replaces the activity list once an entry is opened: one form each for a
 * goal task, a planned follow-up and a past or running activity item. All three are laid out by
 * Detail, which provides the back button, title and status. Tasks and follow-ups can be stopped
 * while they are still planned, through a mutation that refreshes the room. The wording helpers
 * are exported so that the list and the detail page describe an entry alike.
 */
import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import type { RoomActivityItem, RoomGoalTaskView, RoomNextActionView } from '#shared/rooms/index.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import { localTime, Note, OpenLink, Problem, Warning } from '../paneParts.tsx';
import { activityStatusVariant, triggerLabel } from './activityWords.ts';
import { BackgroundCheckActions, LiveRoomActions } from './RunActions.tsx';

/**
 * These words are also what activityStatusVariant receives, since the pill is given the label and
 * not the raw status. Rewording one changes the input to that function, so check the pill's look
 * as well.
 */
const TASK_STATES = {
  planned: 'Up next',
  working: 'In progress',
  completed: 'Completed',
  blocked: 'Needs review',
  cancelled: 'Stopped',
};

export const goalTaskState = ({ status }: RoomGoalTaskView): string => TASK_STATES[status];
/**
 * Only two states have their own words; the others are shown as they are, so a completed follow-up
 * reads "completed" in lower case, unlike a completed task.
 */
export const followUpState = ({ status }: RoomNextActionView): string =>
  status === 'planned' ? 'With the room' : status === 'blocked' ? 'Needs your attention' : status;
/**
 * Gives trigger, agent and local time, in that order. An item without an agent name says so rather
 * than leaving a gap between the dots.
 */
export const originLine = ({ triggerKind, agentName, at }: RoomActivityItem): string =>
  `${triggerLabel(triggerKind)} · ${agentName ?? 'Agent unavailable'} · ${localTime(at)}`;

/**
 * Going back is left to the parent, which owns the state that says which entry is open.
 */
interface DetailProps {
  onBack: () => void;
}

/**
 * The common frame. Status is optional because the same frame is used while an entry is still
 * being looked for, when there is no status to show; the pill is then left out.
 */
export const Detail = ({
  title,
  status,
  onBack,
  children,
}: DetailProps & { title: string; status?: string; children: ReactNode }) => (
  <div className="space-y-3 p-4 text-ui wrap-anywhere">
    {/* The row that was pressed is gone, and the focus with it. */}
    <Button autoFocus size="sm" variant="quiet" className="-ml-2" onClick={onBack}>
      <ArrowLeft /> Back to Activity
    </Button>
    <div className="flex items-start justify-between gap-3">
      <h3 className="text-title">{title}</h3>
      {status && <StatusPill variant={activityStatusVariant(status)} label={status} />}
    </div>
    {children}
  </div>
);

const Box = ({ title, text }: { title: string; text: string }) => (
  <div className="rounded-2 bg-well p-3">
    <h4 className="kind">{title}</h4>
    <p>{text}</p>
  </div>
);

/**
 * The Stop button exists only while the status is 'planned'. Once the refresh brings another
 * status, it disappears without any local state. The artifact link depends only on artifactId, and
 * if neither is there, `empty:hidden` removes the row of buttons so that it leaves no gap.
 */
export function RoomGoalTaskDetail({ task, onBack }: DetailProps & { task: RoomGoalTaskView }) {
  const { key } = useRoom();
  // Refreshes on failure as well: if the task started or ended in the meantime, the page catches
  // up with its real state while the error stays visible.
  const cancel = api.programs.cancelRoomGoalTask.useMutation({ onSettled: useRefreshRoom() });
  return (
    <Detail title={task.title} status={goalTaskState(task)} onBack={onBack}>
      <Box title="Why this work matters" text={task.reason} />
      <Box title="Expected document" text={task.expectedArtifact} />
      <Note>
        Based on saved {task.evidenceKind} {task.evidenceId} · revision {task.evidenceRevision}
      </Note>
      {task.blockReason && <Warning>{task.blockReason}</Warning>}
      <div className="flex gap-2 empty:hidden">
        {task.artifactId && (
          <Link
            to={`/artifacts/${encodeURIComponent(task.artifactId)}`}
            className={buttonStyles({ size: 'sm' })}
          >
            Open artifact
          </Link>
        )}
        {task.status === 'planned' && (
          <Button
            size="sm"
            pending={cancel.isPending}
            onClick={() => cancel.mutate({ ...key, taskId: task.id })}
          >
            Stop following up
          </Button>
        )}
      </div>
      {task.workerRunId && <Note>The work attempt is recorded in Past activity.</Note>}
      <Problem of={cancel.error} />
    </Detail>
  );
}

/**
 * Unlike a goal task, a follow-up always belongs to a Work card, so its button row is never empty
 * and needs no rule to hide it.
 */
export function RoomPlannedWorkDetail({ action, onBack }: DetailProps & { action: RoomNextActionView }) {
  const { key, openResult } = useRoom();
  const cancel = api.programs.cancelRoomNextAction.useMutation({ onSettled: useRefreshRoom() });
  // Governs both the note on when the follow-up becomes eligible and the Stop button. The time is
  // the earliest one, not an appointment: the work waits for the next background check after it.
  const isPlanned = action.status === 'planned';
  return (
    <Detail title={action.title} status={followUpState(action)} onBack={onBack}>
      <p>{action.nextStep}</p>
      {isPlanned && (
        <Note>
          Eligible at the next background check after {localTime(action.eligibleAt)}. Checks may wait for
          current work.
        </Note>
      )}
      {action.blockReason && <Warning>{action.blockReason}</Warning>}
      <div className="flex gap-2">
        <Button size="sm" onClick={() => openResult({ kind: 'record', id: action.cardId })}>
          Open Work card
        </Button>
        {isPlanned && (
          <Button
            size="sm"
            pending={cancel.isPending}
            onClick={() => cancel.mutate({ ...key, actionId: action.id })}
          >
            Stop following up
          </Button>
        )}
      </div>
      {action.lastRunId && <Note>Latest attempt is recorded in Past activity.</Note>}
      <Problem of={cancel.error} />
    </Detail>
  );
}

/**
 * Which controls appear depends on the two ids. With runId and requestId, the run's actions are
 * shown; with runId alone, a link to the run; without a runId, neither. The cost is added to the
 * origin line only when it is above zero.
 */
export function ActivityItemDetail({ item, onBack }: DetailProps & { item: RoomActivityItem }) {
  const { key, openDetails } = useRoom();
  // The responsibility id is handed to openDetails under the name job, where it selects the job to
  // open in the Schedule tab.
  const { runId, requestId, responsibilityId: job } = item;
  // Both components take the same props, so the choice can be made once here. The capital letter
  // is required: JSX would read a lower-case name as an HTML element.
  const Actions = item.background ? BackgroundCheckActions : LiveRoomActions;
  return (
    <Detail title={item.title} status={item.status} onBack={onBack}>
      <Note>
        {originLine(item)}
        {item.costUsd > 0 && ` · ${formatCredits(item.costUsd)}`}
      </Note>
      <MarkdownContent content={item.summary} />
      {runId && requestId && <Actions {...key} {...{ runId, requestId }} />}
      <div className="flex gap-2 empty:hidden">
        {job && (
          <Button size="sm" onClick={() => openDetails('direvi', { job })}>
            Open job
          </Button>
        )}
        {runId && !requestId && (
          <OpenLink to={runNotificationUrl({ id: runId, playbookId: '' })} label="Open run" of={item.title} />
        )}
      </div>
    </Detail>
  );
}
