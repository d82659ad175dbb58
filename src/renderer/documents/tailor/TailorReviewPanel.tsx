/*
 * Shows the checks of a tailored copy with their status, and offers the actions each status
 * allows. The state and the server calls for reviewing come from a single useTailorReview call in
 * the panel, which hands the resulting object whole to every CheckRow. A row then finds the
 * proposal group that covers its check and calls back into that object to accept, reject, verify
 * or confirm. The panel itself owns only the export of the compliance matrix, which leads to a new
 * artifact.
 */
import { Sparkles, Table2, X } from 'lucide-react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { countOf } from '#shared/countOf.ts';
import { needsChange, type TailorCheck } from '#shared/schemas/tailoring.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { suggestionBlockId, useTailorSuggestions } from '../proposals/tailorSuggestions.ts';
import { type ReviewHost, type TailorReview, useTailorReview } from './useTailorReview.ts';

/**
 * Label and Pill tone for a status. CheckRow passes 'proposed' itself while a group covers the
 * check, whatever status the check holds. The const assertion keeps each entry a pair of literals,
 * so the tone fits Pill's type.
 */
const STATUSES = {
  pending: ['Pending', 'neutral'],
  proposed: ['Proposed', 'needs'],
  passed: ['Passed', 'done'],
  open: ['Reopened', 'failed'],
  auto: ['Verify', 'needs'],
  presumed: ['Confirm', 'running'],
  dismissed: ['Skipped', 'neutral'],
} as const;

const TILE_TONES = { destructive: 'text-failed-ink', amber: 'text-needs-ink', emerald: 'text-done-ink' };

function StatusPill({ status }: Pick<TailorCheck, 'status'>) {
  const [label, tone] = STATUSES[status];
  return <Pill tone={tone}>{label}</Pill>;
}

/**
 * The tone colours the number only above zero: 0 open checks stay in the plain ink, 1 turns red.
 */
const StatTile = ({ n, label, tone }: { n: number; label: string; tone?: keyof typeof TILE_TONES }) => (
  <p className="rounded-2 bg-well px-2 py-1.5 text-small whitespace-nowrap text-ink-2">
    <span className={cn('block text-title', tone && n > 0 && TILE_TONES[tone])}>{n} </span>
    {label}
  </p>
);

/** The checks of a tailored copy, beside its text. The proposals themselves stand in the text. */
export function TailorReviewPanel({ onClose, ...host }: ReviewHost & { onClose: () => void }) {
  // Call the hook once per panel. A second call would hold its own groups and streams and write to
  // the same suggestion store.
  const review = useTailorReview(host);
  const { checks, groups, streaming, unanswered, failedCount } = review;
  const navigate = useNavigate();
  const utils = api.useUtils();
  // The artifact list is refreshed without waiting, so the toast shows at once. The id goes into a
  // path and is therefore encoded.
  const matrix = api.artifacts.createComplianceMatrix.useMutation({
    onError: toastError,
    onSuccess: ({ id, name }) => {
      void utils.artifacts.list.invalidate();
      const action = { label: 'Open', onClick: () => void navigate(`/artifacts/${encodeURIComponent(id)}`) };
      toast.success('Compliance matrix created', { description: name, action });
    },
  });
  // Counts by the check's own status, not by the pill on the row. Two 'auto' checks and one
  // 'presumed' give 3 to check. A pending check that has a proposal is not counted under
  // 'proposed' here, though its row says so.
  const count = (...wanted: string[]) => checks.filter(({ status }) => wanted.includes(status)).length;

  return (
    <aside aria-label="Requirements" className="flex w-60 shrink-0 flex-col border-l border-line xl:w-80">
      <header className="flex h-9.25 shrink-0 items-center justify-between border-b border-line pr-1 pl-3">
        <h2 className="text-title">Requirements</h2>
        <IconButton icon={X} label="Close the review" onClick={onClose} />
      </header>
      <div className="grid gap-2 border-b border-line p-3 text-ui">
        <div className="grid grid-cols-3 gap-1.5">
          <StatTile n={checks.filter(needsChange).length} label="open" tone="destructive" />
          <StatTile n={count('auto', 'presumed')} label="to check" tone="amber" />
          <StatTile n={count('passed')} label="passed" tone="emerald" />
        </div>
        {streaming && (
          <div className="flex items-center gap-2 text-ink-2">
            <Spinner />
            <span role="status">Proposing changes…</span>
            <Button size="sm" className="ml-auto" onClick={review.stop}>
              Stop
            </Button>
          </div>
        )}
        {failedCount > 0 && (
          <p role="alert" className="text-failed-ink">
            No change could be proposed for {countOf(failedCount, 'check')}. Ask again, or write it yourself.
          </p>
        )}
        {!streaming && unanswered.length > 0 && (
          <Button size="sm" onClick={() => void review.propose(unanswered)}>
            <Sparkles />
            Propose changes
          </Button>
        )}
        {groups.length > 1 && (
          <Button size="sm" variant="accent" onClick={() => void review.apply(groups)}>
            Accept all {groups.length}
          </Button>
        )}
      </div>
      <ul tabIndex={0} aria-label="Checks" className="min-h-0 flex-1 divide-y divide-line overflow-auto">
        {checks.map((check) => (
          <CheckRow key={check.id} check={check} review={review} />
        ))}
      </ul>
      <footer className="grid border-t border-line p-2">
        <Button
          size="sm"
          pending={matrix.isPending}
          onClick={() => matrix.mutate({ artifactId: host.artifactId })}
        >
          <Table2 />
          Export compliance matrix
        </Button>
      </footer>
    </aside>
  );
}

/**
 * Show, Accept and Reject depend on a group being there; the remaining buttons depend on the
 * check's own status. With neither, the button row is empty and its empty:hidden class removes it.
 */
function CheckRow({ check, review }: { check: TailorCheck; review: TailorReview }) {
  const { id, label, text, blocking, status } = check;
  // One group can cover several checks, so the same proposal may appear on several rows. With
  // checkIds a, b and c, accepting on row b applies the group for all three rows, and they lose
  // their buttons together.
  const group = review.groups.find(({ checkIds }) => checkIds.includes(id));
  // The label is part of the accessible name because many rows carry a button with the same word.
  // The handler may return a promise, which is dropped here; the review methods report their own
  // errors.
  const button = (words: string, onClick: () => unknown) => (
    <Button size="sm" aria-label={`${words}: ${label}`} onClick={() => void onClick()}>
      {words}
    </Button>
  );
  return (
    <li className="grid grid-cols-1 gap-1 px-3 py-2.5 text-ui">
      <div className="flex items-center gap-2">
        <span className="truncate font-medium">{label}</span>
        <span className="mr-auto text-small text-ink-2">{!blocking && 'Optional'}</span>
        <StatusPill status={group ? 'proposed' : status} />
      </div>
      <p className="wrap-anywhere text-ink-2">{text}</p>
      <div className="mt-0.5 flex flex-wrap gap-1.5 empty:hidden">
        {group &&
          button('Show', () =>
            useTailorSuggestions.setState({ focusBlockIds: [suggestionBlockId(group.sig)] }),
          )}
        {group && button('Accept', () => review.apply([group]))}
        {group && button('Reject', () => review.reject(group))}
        {status === 'auto' && button('I checked it', () => review.verify(id))}
        {status === 'presumed' && button('Covered', () => review.confirm(id, true))}
        {status === 'presumed' && button('Not covered', () => review.confirm(id, false))}
      </div>
    </li>
  );
}
