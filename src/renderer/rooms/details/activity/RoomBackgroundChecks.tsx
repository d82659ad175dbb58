/*
 * Shows a room's background checks: one live sentence on the present state, notes on the next
 * scheduled time and the latest probe, and a button for each recent check. Everything is drawn
 * from the one `view` handed in by the parent. A running check is the exception, as its sentence
 * comes from a stream that the live summary opens. The user's choices go back up through the two
 * callbacks.
 */
import { Button } from '#renderer/ui/Button.tsx';
import type { RoomBackgroundView } from '#shared/rooms/index.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { localTime, Note, Section } from '../paneParts.tsx';
import { latestProbeSentence, scheduledSentence, STARTING, WAITS_FOR_OWNER } from './activityWords.ts';
import { BackgroundLiveSummary } from './RunActions.tsx';

/**
 * Must be rendered inside the room context, since the live summary needs the room's key next to
 * the two ids.
 */
function BackgroundSummary({ view }: { view: RoomBackgroundView }) {
  const { key } = useRoom();
  const {
    activity,
    lastRunId: runId,
    lastRequestId: requestId,
    recentChecks: [latest],
  } = view;
  // A run can be followed only with both ids, so STARTING stands in while either is absent. Keying
  // by `runId` remounts the summary for a new run, which keeps the former run's calls out of its
  // sentence.
  if (activity.state === 'checking')
    return runId && requestId ? (
      <BackgroundLiveSummary key={runId} {...key} {...{ runId, requestId }} />
    ) : (
      STARTING
    );
  // The last argument dates the latest check by its end, or by its start while it has none. With
  // no recent check it is undefined.
  if (activity.state === 'scheduled')
    return scheduledSentence(
      view.nextCheckAt,
      latest,
      view.lastProbe,
      latest?.finishedAt ?? latest?.startedAt,
    );
  return activity.state === 'needs_input' ? WAITS_FOR_OWNER : activity.detail;
}

interface RoomBackgroundChecksProps {
  view: RoomBackgroundView;
  /**
   * Gets the id with its prefix: a run with the id 42 arrives as `run:42`.
   */
  onOpenEntry: (id: string) => void;
  onOpenSettings: () => void;
}

export function RoomBackgroundChecks({ view, onOpenEntry, onOpenSettings }: RoomBackgroundChecksProps) {
  const { nextCheckAt, lastProbe, recentChecks } = view;
  return (
    <Section title="Background checks">
      <p aria-live="polite" className="wrap-anywhere">
        <BackgroundSummary view={view} />
      </p>
      {nextCheckAt && (
        <Note>
          Next scheduled check: {localTime(nextCheckAt)}. Checks wait until Tavrin is awake and current work
          is clear.
        </Note>
      )}
      {lastProbe && (
        <Note>
          Latest source check: {localTime(lastProbe.checkedAt)} · {latestProbeSentence(lastProbe)}
        </Note>
      )}
      {/* A check that found nothing, or that needed no agent, is no run. */}
      {recentChecks.length === 0 && !lastProbe && <Note>No background check has started yet.</Note>}
      {recentChecks.length > 0 && (
        <div>
          <h4 className="kind">Recent checks</h4>
          {recentChecks.map(({ runId, startedAt, finishedAt, summary, cost }) => (
            <button
              key={runId}
              type="button"
              className="-mx-2 block w-[calc(100%+1rem)] rounded-2 px-2 py-1 text-left wrap-anywhere hover:bg-hover"
              onClick={() => onOpenEntry(`run:${runId}`)}
            >
              {localTime(finishedAt ?? startedAt)} · {summary}
              {cost !== null && ` · ${formatCredits(cost)}`}
            </button>
          ))}
        </div>
      )}
      <Button size="sm" onClick={onOpenSettings}>
        Background settings
      </Button>
    </Section>
  );
}
