/*
 * Tells how the last pressed action on a card is going, as a mark and a line of text chosen by the
 * progress state. The state `needs_ok` is drawn by the gate below instead, which polls the
 * decision stack for the run's card and offers its actions as answer buttons. An answer goes out
 * through one of three run mutations, and its success calls the parent's `onChanged` before the
 * stack is invalidated.
 */
import { Check, TriangleAlert } from 'lucide-react';
import { AnswerButton } from '#renderer/chat/panels/AnswerButton.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import type { ButtonSize } from '#renderer/ui/buttonStyles.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { CardActionProgress } from '#shared/rooms/index.ts';
import { planChoiceButtons } from '../planCardActionBar.ts';
import { compactDate } from './cardPresentation.ts';

interface CardActionStatusProps {
  progress: CardActionProgress;
  workspaceId: string;
  /**
   * The button needs both this callback and the state `not_done`. An `unconfirmed` action gets
   * none, because it may have finished and a second run could repeat it.
   */
  onTryAgain?: () => void;
  onChanged: () => void;
  size?: ButtonSize;
}

/** What became of the last button pressed on a card. */
export function CardActionStatus({
  progress,
  workspaceId,
  onTryAgain,
  onChanged,
  size = 'sm',
}: CardActionStatusProps) {
  // `summary` and `finishedAt` serve the finished states, while `runId` is passed on only to the
  // gate.
  const { state, runId, summary, finishedAt } = progress;
  const label = <span className="font-medium text-ink">{progress.label}</span>;
  // Pairs of mark and text, keyed by state. `needs_ok` has no entry, so the render must branch on
  // it before it looks anything up here. In `done`, missing parts are filtered out before the
  // join: with a summary but no finish time, no stray separator is left behind.
  const forms = {
    queued: [<Spinner key="mark" />, <>Queued · {label} · starts when the room is free</>],
    working: [<Spinner key="mark" />, <>Working on it · {label}</>],
    done: [
      <Check key="mark" className="text-done-ink" />,
      [summary, finishedAt && compactDate(finishedAt)].filter(Boolean).join(' · '),
    ],
    not_done: [<TriangleAlert key="mark" className="text-failed-ink" />, <>Couldn't do it: {summary}</>],
    unconfirmed: [
      <TriangleAlert key="mark" className="text-needs-ink" />,
      <>Couldn't confirm {label} finished. Check the room's reply before trying again.</>,
    ],
  };
  return (
    <div role="status" data-state={state} className="flex items-start gap-2 text-ui text-ink-2">
      {state === 'needs_ok' ? (
        <CardActionGate {...{ runId, workspaceId, onChanged, size }} label={progress.label} />
      ) : (
        <>
          <span className="flex h-[1lh] items-center">{forms[state][0]}</span>
          <p className="min-w-0 flex-1 wrap-anywhere">{forms[state][1]}</p>
        </>
      )}
      {state === 'not_done' && onTryAgain && (
        <Button size={size} onClick={onTryAgain}>
          Try again
        </Button>
      )}
    </div>
  );
}

/**
 * The gate asks again at this interval, so a question that appears or is settled elsewhere shows
 * up without a reload.
 */
const POLL_MS = 3000;
/**
 * Translates the styles of `planChoiceButtons` into button variants. Only the first primary action
 * gets `success`; a second one is drawn as `outline`.
 */
const VARIANTS = { success: 'go', outline: 'outline', ghost: 'quiet' } as const;

interface CardActionGateProps {
  runId: string;
  label: string;
  workspaceId: string;
  onChanged: () => void;
  size?: ButtonSize;
}

/** The approval or question at which a button's run has stopped, answered on the card. */
function CardActionGate({ runId, label, workspaceId, onChanged, size = 'sm' }: CardActionGateProps) {
  const utils = api.useUtils();
  // The gate can only be found among the cards this query returns, and `cap` is part of its input.
  const stack = api.home.decisionStack.useQuery(
    { workspaceId, surface: 'program', cap: 50 },
    { refetchInterval: POLL_MS },
  );
  // Returning the invalidation's promise holds the mutation in its pending state until the refetch
  // ends. Without it the buttons would be enabled again while the old question still stands.
  const answered = {
    onSuccess() {
      onChanged();
      return utils.home.decisionStack.invalidate();
    },
    onError: toastError,
  };
  const approve = api.runs.approve.useMutation(answered);
  const advance = api.runs.advanceStep.useMutation(answered);
  const provide = api.runs.provideInput.useMutation(answered);

  const gate = stack.data?.cards.find(({ source }) => source.type === 'workflow_run' && source.id === runId);
  // Splits `resolves` off each action and puts a ready `choose` in its place, so the buttons below
  // need not know which mutation they call.
  const choices = (gate?.actions ?? []).flatMap(({ resolves, ...action }) => {
    const choice = (choose: () => void) => [{ ...action, choose }];
    const ofRun = { runId, origin: 'room' };
    if (resolves.via === 'runs.approve') {
      // `seen` goes back just as the card delivered it, together with the step and the verdict.
      const { stepId, approved, seen } = resolves;
      return choice(() => approve.mutate({ ...ofRun, stepId, approved, seen }));
    }
    if (resolves.via === 'runs.advanceStep')
      return choice(() => advance.mutate({ ...ofRun, stepId: resolves.stepId }));
    if (resolves.via !== 'runs.provideInput') return [];
    const { inputId, answer } = resolves;
    // A blank answer gives no button. If that leaves no choices at all, the owner is sent to the
    // conversation.
    return answer?.trim() ? choice(() => provide.mutate({ ...ofRun, inputId, answer })) : [];
  });

  return (
    <div className="min-w-0 flex-1 space-y-2 rounded-2 bg-well px-3 py-2.5 wrap-anywhere text-ink">
      <p className="font-medium">Needs your OK · {label}</p>
      {gate?.what && <p className="whitespace-pre-wrap">{gate.what}</p>}
      {choices.length === 0 ? (
        <p className="text-ink-2">Answer the room's question in its conversation.</p>
      ) : (
        <div className="flex flex-wrap gap-2">
          {planChoiceButtons(choices).map(({ action, style }) => (
            <AnswerButton
              key={action.id}
              size={size}
              variant={VARIANTS[style]}
              disabled={approve.isPending || advance.isPending || provide.isPending}
              onClick={action.choose}
            >
              {action.label}
            </AnswerButton>
          ))}
        </div>
      )}
    </div>
  );
}
