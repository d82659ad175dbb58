/*
 * Lists candidate facts with two buttons each and answers the set-up step once every one is
 * settled. A press goes through `settle`, which marks the ids as busy and sends one request per
 * fact. Each success enters the outcome in `settled` and lowers `left`, and the success that
 * brings `left` to zero sends the answer for the step. A fact whose request fails becomes
 * pressable again, while the others keep their outcome.
 */
import { useMutation } from '@tanstack/react-query';
import { Check } from 'lucide-react';
import { useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { CandidateFact } from '#shared/feed/index.ts';
import type { SetupBodyProps } from './setupParts.tsx';
import { useAnswer } from './useAnswer.ts';

const CATEGORIES: Partial<Record<string, string>> = {
  products_services: 'Products',
  capabilities: 'Capability',
  certifications: 'Certification',
};

/**
 * The two values double as the names of the procedures that are called on `companyState`, so
 * renaming one here changes which procedure runs.
 */
type Outcome = 'confirm' | 'deprecate';

interface ConfirmFactsBodyProps extends SetupBodyProps {
  candidates: readonly CandidateFact[];
}

/** What was found out about the company, for the owner to say yes or no to. */
export function ConfirmFactsBody({ candidates: current, onResolved, exit }: ConfirmFactsBodyProps) {
  const workspaceId = useActiveProjectId();
  const { companyState } = api.useUtils().client;
  const answer = useAnswer('confirm_facts', onResolved);
  // A fact that is settled is no candidate any more, and would leave the list under the owner's hand.
  const [candidates] = useState(current);
  // An id is entered only after its request has succeeded, so a row does not show an outcome that
  // failed.
  const [settled, setSettled] = useState<Partial<Record<string, Outcome>>>({});
  // A ref, because several requests can be under way at once and each must count down from the
  // latest number, not from the one its render saw. With three facts confirmed together it goes 3,
  // 2, 1, 0, and only the last success sends the answer.
  const left = useRef(candidates.length);
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const { mutate } = useMutation({
    async mutationFn({ entityId, outcome }: { entityId: string; outcome: Outcome }) {
      await companyState[outcome].mutate({ workspaceId, entityId });
    },
    onSuccess(_, { entityId, outcome }) {
      setSettled((before) => ({ ...before, [entityId]: outcome }));
      left.current -= 1;
      if (left.current === 0) answer.mutate({});
    },
    onError: toastError,
    // Runs after a success and after a failure alike. It takes out only its own id, so the buttons
    // of facts still under way stay disabled.
    onSettled: (_, __, { entityId }) =>
      setBusy((before) => new Set([...before].filter((id) => id !== entityId))),
  });
  const settle = (entityIds: readonly string[], outcome: Outcome) => {
    // When all facts are settled but the answer itself failed, "Confirm all" is enabled again. It
    // then calls this with no ids: the answer is sent once more and the loop below sends nothing.
    if (Object.keys(settled).length === candidates.length) answer.mutate({});
    setBusy(new Set([...busy, ...entityIds]));
    for (const entityId of entityIds) mutate({ entityId, outcome });
  };
  // Facts under way are left out, so "Confirm all" does not send a second request for a row that
  // was just pressed.
  const open = candidates.filter(({ entityId }) => !settled[entityId] && !busy.has(entityId));

  return (
    <>
      <ul className="divide-y divide-line border-y border-line">
        {candidates.map(({ entityId, categoryKey, name, note }) => {
          const outcome = settled[entityId];
          return (
            <li key={entityId} className="flex min-h-10 flex-wrap items-center gap-x-3 gap-y-1 py-1.5">
              <span className="w-24 shrink-0 text-small text-ink-3">
                {CATEGORIES[categoryKey] ?? categoryKey}
              </span>
              <span
                title={note ?? undefined}
                className={cn('min-w-40 flex-1 wrap-anywhere', outcome && 'text-ink-3')}
              >
                {name}
              </span>
              {outcome ? (
                <span className="text-small text-ink-3">
                  {outcome === 'confirm' ? '✓ Confirmed' : 'Removed'}
                </span>
              ) : (
                <span className="flex gap-1.5">
                  <Button
                    size="sm"
                    disabled={busy.has(entityId)}
                    aria-label={`Confirm ${name}`}
                    onClick={() => settle([entityId], 'confirm')}
                  >
                    ✓ Confirm
                  </Button>
                  <Button
                    size="sm"
                    variant="quiet"
                    disabled={busy.has(entityId)}
                    aria-label={`Not us: ${name}`}
                    onClick={() => settle([entityId], 'deprecate')}
                  >
                    ✕ Not us
                  </Button>
                </span>
              )}
            </li>
          );
        })}
      </ul>
      <div className="flex flex-wrap items-center gap-2">
        <Button
          size="sm"
          variant="accent"
          disabled={open.length === 0 && !answer.isError}
          onClick={() =>
            settle(
              open.map(({ entityId }) => entityId),
              'confirm',
            )
          }
        >
          <Check />
          Confirm all
        </Button>
        {exit}
      </div>
    </>
  );
}
