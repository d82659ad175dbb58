/*
 * Bodies for the steps that are not about the company: role, notes import, daily scan, tour and
 * the progress of the first search. Role, import and scan run in two stages: a mutation does the
 * work, and its success triggers the shared answer mutation, which settles the card and calls
 * onResolved. A failure in the first stage leaves the card unsettled, so the owner can press
 * again. Buttons are disabled while either stage is pending, which prevents a second start. The
 * progress body only reads its snapshot and settles nothing.
 */
import { FolderOpen } from 'lucide-react';
import { Link } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { requestPageTour } from '#renderer/shell/tours/pageTourRequests.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { countOf } from '#shared/countOf.ts';
import type { FirstRunSnapshot } from '#shared/feed/index.ts';
import { ROLES, suggestedFor } from '#shared/onboarding/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { RFP_SOURCE_META } from '#shared/rfpSources.ts';
import { Chip, Choices, type SetupBodyProps } from './setupParts.tsx';
import { useAnswer } from './useAnswer.ts';

export function RoleBody({ onResolved, exit }: SetupBodyProps) {
  const workspaceId = useActiveProjectId();
  const answer = useAnswer('role', onResolved);
  // With a staleTime of 0 a cached profile is read again on mount. The chips also wait for
  // isFetchedAfterMount, so a choice is not merged into priorities left over from an earlier
  // visit.
  const profile = api.onboarding.profile.get.useQuery({ workspaceId }, { staleTime: 0 });
  const save = api.onboarding.profile.upsert.useMutation({
    // Runs only once the profile is stored. Settling first could close the card on a role that was
    // never saved.
    onSuccess: () => answer.mutate({}),
    onError: toastError,
  });
  const choose = (role: string) => {
    const priorities = profile.data?.priorities ?? [];
    // The whole merged list is sent, stored priorities first. The Set keeps the first of any
    // duplicates: stored ['inbox', 'weekly-brief'] with 'competitors' suggested gives ['inbox',
    // 'weekly-brief', 'competitors'], and a suggested 'inbox' would add nothing.
    save.mutate({ workspaceId, role, priorities: [...new Set([...priorities, ...suggestedFor(role)])] });
  };
  return (
    <Choices label="Roles" labelHidden>
      {ROLES.map(({ id, label }) => (
        <Chip
          key={id}
          on={save.variables?.role === id && !save.isError}
          // The stored priorities are only added to, so they have to be known.
          disabled={!profile.isFetchedAfterMount || !profile.isSuccess || save.isPending || answer.isPending}
          onClick={() => choose(id)}
        >
          {label}
        </Chip>
      ))}
      {profile.isError && (
        <Button size="sm" title={profile.error.message} onClick={() => void profile.refetch()}>
          Try again
        </Button>
      )}
      {exit}
    </Choices>
  );
}

export function ImportNotesBody({ onResolved, exit }: SetupBodyProps) {
  const workspaceId = useActiveProjectId();
  const answer = useAnswer('import_notes', onResolved);
  // How the import goes is told by its own notice, on every screen.
  const start = api.knowledgeDocs.startFolderImport.useMutation({
    // Closing the folder picker also counts as success, with a result such as { canceled: true }.
    // Only a result that carries vaultId means an import has begun, so only that settles the step.
    onSuccess: (started) => 'vaultId' in started && answer.mutate({}),
    // An error with an empty message falls back to a fixed text, as the toast would otherwise be
    // blank.
    onError: ({ message }) => void toast.error(message || "Couldn't read that folder"),
  });
  return (
    <div className="flex flex-wrap gap-2">
      <Button
        size="sm"
        disabled={start.isPending || answer.isPending}
        onClick={() => start.mutate({ workspaceId })}
      >
        <FolderOpen />
        Choose a folder
      </Button>
      {exit}
    </div>
  );
}

export function DigestBody({ packId, onResolved, exit }: SetupBodyProps & { packId: string }) {
  const workspaceId = useActiveProjectId();
  const answer = useAnswer('digest', onResolved);
  const enable = api.solutionPacks.enablePackSchedule.useMutation({
    // The step is settled after the schedule is on, so a failed switch leaves the question
    // standing.
    onSuccess: () => answer.mutate({}),
    onError: toastError,
  });
  return (
    <div className="flex flex-wrap gap-2">
      <Button
        size="sm"
        variant="accent"
        disabled={enable.isPending || answer.isPending}
        onClick={() => enable.mutate({ workspaceId, packId })}
      >
        Turn on daily scan
      </Button>
      {exit}
    </div>
  );
}

export function TourBody({ onResolved, exit }: SetupBodyProps) {
  const answer = useAnswer('tour', onResolved);
  return (
    <div className="flex flex-wrap gap-2">
      <Button
        size="sm"
        disabled={answer.isPending}
        onClick={() => {
          // The tour is requested without waiting for the step to be settled, so a failure to save
          // the answer does not hold it back.
          requestPageTour('home');
          answer.mutate({});
        }}
      >
        Start tour
      </Button>
      {exit}
    </div>
  );
}

/** How the first search for bids goes. */
export function FirstRunBody({
  firstRun,
  exit,
}: { firstRun: FirstRunSnapshot } & Pick<SetupBodyProps, 'exit'>) {
  // A snapshot without figures by source gets an empty list, and the table is then left out.
  const { running, phase, found, perSource = [] } = firstRun;
  // The phase matters only during a run: 'scoring' has its own text and any other phase reads as
  // searching. Once the run is over the phase is ignored.
  const stand = running
    ? phase === 'scoring'
      ? 'Reading what was found and judging how well it fits you.'
      : 'Searching the public sources. A thorough pass usually takes 4–10 minutes.'
    : 'Tavrin looks again with every scan. A broader sentence on what you sell finds more.';
  return (
    <>
      <p className="text-ui text-ink-2">
        {stand}
        {found > 0 && ` ${countOf(found, 'match', 'matches')} so far.`}
      </p>
      {perSource.length > 0 && (
        <dl className="flex flex-wrap gap-x-5 gap-y-1 text-small text-ink-2">
          {perSource.map(({ sourceId, staged }) => (
            <div key={sourceId} className="flex gap-1.5">
              <dt>{RFP_SOURCE_META.get(sourceId)?.label ?? sourceId}</dt>
              <dd className="font-medium text-ink tabular-nums">{staged}</dd>
            </div>
          ))}
        </dl>
      )}
      <div className="flex flex-wrap gap-2">
        <Link to={`/programs/${RFP_PROGRAM_ID}`} className={buttonStyles({ size: 'sm' })}>
          Open the RFP room
        </Link>
        {exit}
      </div>
    </>
  );
}
