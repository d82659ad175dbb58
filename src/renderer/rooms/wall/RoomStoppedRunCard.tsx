/*
 * Shows a request that has stopped and lets the owner resume it, dismiss it or raise the room's
 * budget. stoppedRunCopy picks the words and the offered actions from the request and the budget,
 * which is asked for only when the budget was the cause. RaiseBudget opens from the card, saves a
 * new monthly limit, and closes once the budget and the room have been loaded again. It sends no
 * resume of its own.
 */
import { useState } from 'react';
import { ChatCard } from '#renderer/chat/panels/ChatCard.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import {
  MAX_ROOM_BUDGET_CREDITS,
  type ProgramRoomBudget,
  type ProgramRoomRequest,
} from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { stoppedRunCopy } from './stoppedRunCopy.ts';

/**
 * How many further steps the suggested budget should pay for.
 */
const SUGGESTED_STEPS = 10;

/** Why a request stopped part-way, and the ways out. */
export function RoomStoppedRunCard({ request }: { request: ProgramRoomRequest }) {
  const { key, refresh } = useRoom();
  // Undefined until the answer arrives, so stoppedRunCopy has to cope without it, and the raise
  // button waits for it.
  const budget = api.programs.roomBudget.useQuery(key, {
    enabled: request.stop?.cause === 'budget',
    staleTime: 0,
  }).data;
  const resume = api.programs.resumeStoppedRoomRequest.useMutation({ onSettled: refresh });
  const dismiss = api.programs.dismissStoppedRoomRequest.useMutation({ onSettled: refresh });
  const [raising, setRaising] = useState(false);
  const { eyebrow, title, body, actions, dismissLabel } = stoppedRunCopy(request, budget);
  const input = { ...key, requestId: request.id };
  // Shared by all the buttons: while one mutation runs none can be pressed, so a resume and a
  // dismissal cannot overlap from this card.
  const button = { size: 'sm', disabled: resume.isPending || dismiss.isPending } as const;
  // When both have failed, the message of the dismissal is the one shown.
  const error = (dismiss.error ?? resume.error)?.message;

  return (
    <ChatCard
      tone="needs"
      eyebrow={eyebrow}
      title={title}
      actions={
        <>
          {actions.includes('raise') && budget && (
            <Button {...button} variant="accent" onClick={() => setRaising(true)}>
              Raise budget
            </Button>
          )}
          {actions.includes('resume') && (
            <Button {...button} variant="accent" onClick={() => resume.mutate(input)}>
              Resume
            </Button>
          )}
          <Button {...button} onClick={() => dismiss.mutate(input)}>
            {dismissLabel}
          </Button>
        </>
      }
    >
      <p className="text-ui wrap-anywhere text-ink-2">{body}</p>
      {error && (
        <p role="alert" className="text-ui text-failed-ink">
          {error}
        </p>
      )}
      {raising && budget && (
        <RaiseBudget
          budget={budget}
          needed={request.stop?.neededCredits ?? 0}
          onClose={() => setRaising(false)}
        />
      )}
    </ChatCard>
  );
}

function RaiseBudget({
  budget,
  needed,
  onClose,
}: {
  budget: ProgramRoomBudget;
  needed: number;
  onClose: () => void;
}) {
  const { key, refresh } = useRoom();
  const utils = api.useUtils();
  // What is spent and reserved already counts against the limit, so the steps come on top. With 40
  // spent, 5 reserved and 2.5 needed for each step, one step takes 47.5, rounded up to 48, and ten
  // steps take 70.
  const enoughFor = (steps: number) =>
    Math.ceil(budget.spentCredits + budget.reservedCredits + steps * needed);
  // Named in the description as the amount from which the work goes on. The button itself asks
  // only for more than the present limit.
  const least = enoughFor(1);
  // With no more than the next step needs, the work would stop again right after it.
  const suggested = Math.max(enoughFor(SUGGESTED_STEPS), (budget.monthlyLimitCredits ?? 0) * 2);
  // With a limit of 50 and the 70 from above, twice the limit wins and 100 is suggested, unless
  // the maximum is lower. It is only the starting text, so a budget loaded later does not
  // overwrite what the owner types.
  const [text, setText] = useState(String(Math.min(MAX_ROOM_BUDGET_CREDITS, suggested)));
  const raise = api.programs.setRoomBudget.useMutation({
    // The returned promise keeps the mutation pending until both reloads are through, and only
    // then does the dialog close.
    onSuccess: () => Promise.all([utils.programs.roomBudget.invalidate(key), refresh()]).then(onClose),
  });
  // Empty text gives 0 and other unreadable text NaN. Both fail the range check, and since that
  // check is negated as a whole, NaN disables the button too.
  const credits = Number(text);
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title="Raise this room's monthly budget?"
      description={`It is ${budget.monthlyLimitCredits} credits now. With ${least} or more, the work continues from where it stopped.`}
      confirmLabel="Raise budget"
      pending={raise.isPending}
      disabled={!(credits > (budget.monthlyLimitCredits ?? 0) && credits <= MAX_ROOM_BUDGET_CREDITS)}
      onConfirm={() => raise.mutate({ ...key, monthlyLimitCredits: credits })}
    >
      <label className="mt-3 flex items-center gap-2 text-ui">
        <Input
          inputMode="decimal"
          className="w-28"
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        credits a month
      </label>
      {raise.error && (
        <p role="alert" className="mt-2 text-ui text-failed-ink">
          {raise.error.message}
        </p>
      )}
    </ConfirmDialog>
  );
}
