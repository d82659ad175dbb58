/*
 * Shows in the room when bids were last searched for, when the next search is due and which ones
 * came before. The status and the list of recent searches are separate queries, each with its own
 * polling and its own error line with a retry, so one can fail while the other stays readable. In
 * guided mode it also offers to make the search daily, or to broaden the profile after a search
 * without new finds.
 */
import type { ReactNode } from 'react';
import { Section } from '#renderer/rooms/details/paneParts.tsx';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { lastSearchLine, nextSearchLine, recentSearchLine } from './scanWords.ts';

/**
 * Asks every 15 seconds while the given search is running and once a minute otherwise, which
 * includes the time before any data has arrived.
 */
const pollOf = (search: { running: boolean } | null | undefined) => (search?.running ? 15_000 : 60_000);

/**
 * Finds the pack whose schedule can be switched on. The caller passes "enabled" only while the
 * offer is on screen, so neither schedule is fetched without need.
 */
function useRfpDailySearch(workspaceId: string, enabled: boolean) {
  const utils = api.useUtils();
  const federal = api.solutionPacks.packSchedule.useQuery(
    { workspaceId, packId: 'federal-rfp' },
    { enabled },
  );
  const sled = api.solutionPacks.packSchedule.useQuery({ workspaceId, packId: 'sled-rfp' }, { enabled });
  const { mutate, isPending } = api.solutionPacks.enablePackSchedule.useMutation({
    // Refreshing the hub status brings in the new schedule, and with it the offer goes away.
    onSuccess: () =>
      Promise.all([utils.programs.hubStatus.invalidate(), utils.solutionPacks.packSchedule.invalidate()]),
    onError: toastError,
  });
  // The federal pack wins when both have a schedule. Missing federal data falls through to the
  // other pack, and with neither the id stays empty, which hides the button.
  const packId = (federal.data && 'federal-rfp') ?? (sled.data && 'sled-rfp');
  return { packId, isPending, switchOn: () => packId && mutate({ workspaceId, packId }) };
}

interface LineButtonProps {
  onClick: () => unknown;
  disabled?: boolean;
  children: ReactNode;
}

/**
 * Calls onClick without arguments. A refetch passed in directly would otherwise receive the click
 * event as its options.
 */
const LineButton = ({ onClick, ...rest }: LineButtonProps) => (
  <button
    type="button"
    onClick={() => void onClick()}
    {...rest}
    className="rounded-1 font-medium text-accent-ink underline decoration-line-2 underline-offset-3 hover:decoration-current disabled:opacity-50"
  />
);

/** The last search, the next, and those before. */
export function RfpRoomSearches({ onOpenEntry }: { onOpenEntry: (key: string) => void }) {
  const { workspaceId, programId, openDetails } = useRoom();
  const key = { workspaceId, id: programId };
  const status = api.programs.hubStatus.useQuery(key, {
    staleTime: 0,
    // Worked out again from the newest data, so polling speeds up when a search starts and slows
    // down when it ends.
    refetchInterval: ({ state }) => pollOf(state.data?.lastRun),
  });
  const recent = api.programs.hubRecentScans.useQuery(key, {
    staleTime: 0,
    // Looks at the first entry alone, so a running search sets the faster pace only when it heads
    // the list.
    refetchInterval: ({ state }) => pollOf(state.data?.[0]),
  });
  const isGuided = api.settings.getGuidedFirstRunEnabled.useQuery().data === true;
  const { lastRun, nextSchedule } = status.data ?? {};
  // The comparison with false is strict: while the status is loading, or when there is no
  // schedule, nothing is offered.
  const offersDaily = isGuided && nextSchedule?.enabled === false;
  const daily = useRfpDailySearch(workspaceId, offersDaily);
  // A failed or unfinished search does not count as an empty one, so the hint about the profile
  // needs a completed run with zero new finds.
  const foundNothing = lastRun?.status === 'completed' && lastRun.newCount === 0;

  return (
    <Section title="Searches">
      {status.isError ? (
        <p role="alert">
          Search status could not load. <LineButton onClick={status.refetch}>Retry</LineButton>
        </p>
      ) : (
        <div className="space-y-0.5 text-ink-2">
          <p role="status" className="text-ink">
            {status.isLoading ? 'Loading…' : lastSearchLine(lastRun)}
          </p>
          {status.isSuccess && (
            <p>
              {nextSearchLine(nextSchedule)}
              {offersDaily && daily.packId && (
                <>
                  {' · '}
                  <LineButton disabled={daily.isPending} onClick={daily.switchOn}>
                    Make it daily
                  </LineButton>
                </>
              )}
            </p>
          )}
          {isGuided && foundNothing && (
            <p>
              Nothing new last time.{' '}
              <LineButton onClick={() => openDetails('knowledge')}>Broaden your profile</LineButton>
            </p>
          )}
        </div>
      )}
      {recent.data?.[0] && (
        <div className="grid justify-items-start">
          <h4 className="kind py-1">Recent searches</h4>
          {recent.data.map((scan) => (
            <Button
              key={scan.runId}
              size="sm"
              variant="quiet"
              className="-ml-2.75"
              onClick={() => onOpenEntry(`run:${scan.runId}`)}
            >
              {recentSearchLine(scan)}
            </Button>
          ))}
        </div>
      )}
      {recent.isError && (
        <p role="alert">
          Recent searches could not load. <LineButton onClick={recent.refetch}>Retry</LineButton>
        </p>
      )}
    </Section>
  );
}
