/*
 * Picks at most one obstacle for a room and draws it as a sentence with a button that mends it or
 * leads to where it can be mended. The hook gathers charter, machinery, budget and mail link from
 * separate queries and returns a tagged object; the component switches on its tag. Re-linking and
 * resuming run here as mutations, and then invalidate the queries that the choice rests on, so
 * that the line changes or goes by itself.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { useRoom, type Room } from '../screen/roomContext.ts';

const LINK_POLL_MS = 30_000;

/** Of several conditions, the one that must be mended first for any work to be done. */
function useProgramStandingLine(key: Room['key']) {
  // The charter need only be fetched, even with an error; the machinery must have data. Budget and
  // link are not waited for: while they are unknown they count as no obstacle, so a more urgent
  // line may still replace the first one shown.
  const charter = api.programs.getCharter.useQuery(key);
  const machinery = api.programs.machinery.useQuery(key).data;
  const remaining = api.programs.roomBudget.useQuery(key, { retry: false }).data?.remainingCredits;
  const link = api.programs.emailIntakeLink.useQuery(key, { refetchInterval: LINK_POLL_MS }).data?.link;
  if (!charter.isFetched || !machinery) return undefined;
  if (link?.state === 'broken') return { kind: 'email_link_broken', link } as const;
  if (machinery.paused) return { kind: 'paused' } as const;
  if (typeof remaining === 'number' && remaining <= 0) return { kind: 'budget_exhausted' } as const;
  const scheduled = [
    ...machinery.personas.flatMap(({ workflows }) => workflows),
    ...machinery.specialists,
  ].filter(({ trigger }) => trigger?.type === 'schedule');
  // The length check matters, as a room without schedules would otherwise count as all off. Two
  // schedules with one on give false; two that are both off give true.
  const areAllOff = scheduled.length > 0 && !scheduled.some(({ scheduleEnabled }) => scheduleEnabled);
  return areAllOff && charter.data?.cadence?.expected ? ({ kind: 'below_cadence' } as const) : undefined;
}

interface LineProps {
  text: string;
  label: string;
  onClick: () => void;
  /**
   * Left out where the button merely navigates; then it shows neither progress nor an error.
   */
  mutation?: { isPending: boolean; error: { message: string } | null };
}

const Line = ({ text, label, onClick, mutation }: LineProps) => (
  <div
    role="status"
    className="mt-1 flex items-center gap-3 rounded-2 bg-needs-tint py-1.5 pr-1.5 pl-3 text-ui"
  >
    <div className="min-w-0 flex-1">
      <p className="text-needs-ink">{text}</p>
      {mutation?.error && (
        <p role="alert" className="text-failed-ink">
          {mutation.error.message}
        </p>
      )}
    </div>
    <Button size="sm" pending={mutation?.isPending} onClick={onClick}>
      {label}
    </Button>
  </div>
);

/** One sentence about what holds the room back, and the way to mend it. */
export function ProgramStandingLine() {
  const { key, openDetails } = useRoom();
  const navigate = useNavigate();
  const { programs } = api.useUtils();
  const queryClient = useQueryClient();
  const standing = useProgramStandingLine(key);
  const relink = api.programs.relinkEmailIntake.useMutation({
    // Settled, not just succeeded: the link is read again after a failed attempt too. Returning
    // the promise keeps the button pending until the fresh state is there.
    onSettled: () =>
      Promise.all([programs.emailIntakeLink.invalidate(key), programs.emailIntakeStatus.invalidate(key)]),
  });
  const resume = api.programs.setProgramPaused.useMutation({
    // After a failure nothing is invalidated: the room still counts as paused, and the error
    // stands under the text. The last two calls name no room, so they reach these queries for all
    // rooms.
    onSuccess: () =>
      Promise.all([
        programs.getCharter.invalidate(key),
        programs.machinery.invalidate(key),
        programs.indexSummary.invalidate(),
        queryClient.invalidateQueries({ queryKey: [['programs', 'roomBackground']] }),
      ]),
  });
  switch (standing?.kind) {
    case 'email_link_broken': {
      const { text, fix } = standing.link;
      return fix.kind === 'relink' ? (
        <Line text={text} label="Re-link Gmail" mutation={relink} onClick={() => relink.mutate(key)} />
      ) : (
        <Line
          text={text}
          label="Open Connections"
          onClick={() => void navigate('/settings?section=connections')}
        />
      );
    }
    case 'paused':
      return (
        <Line
          text="Program paused — schedules are holding."
          label="Resume"
          mutation={resume}
          onClick={() => resume.mutate({ ...key, paused: false })}
        />
      );
    case 'budget_exhausted':
      return (
        <Line
          text="This room is out of credits for this month — scheduled work is paused, not failed. It resumes on its own once the budget resets or you raise it."
          label="Open Advanced"
          onClick={() => openDetails('advanced')}
        />
      );
    case 'below_cadence':
      return (
        <Line
          text="The charter expects this program to run on a schedule, but every schedule is off."
          label="Open Schedule"
          onClick={() => openDetails('direvi')}
        />
      );
    case undefined:
      return null;
  }
}
