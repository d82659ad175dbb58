/*
 * Shows what a stopped run is waiting for and sends the owner's answer. It polls the decision
 * stack, finds the card whose source is this run, and turns that card's actions into buttons, each
 * bound to one of three run mutations. A successful answer tells the parent first and then
 * invalidates the stack, so the gate is read afresh.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import type { ButtonSize } from '#renderer/ui/buttonStyles.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { planChoiceButtons } from '../planCardActionBar.ts';

const POLL_MS = 3000;
/**
 * Keyed by the styles that `planChoiceButtons` gives out, so a new style there needs an entry
 * here.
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
export function CardActionGate({ runId, label, workspaceId, onChanged, size = 'sm' }: CardActionGateProps) {
  const utils = api.useUtils();
  const stack = api.home.decisionStack.useQuery(
    { workspaceId, surface: 'program', cap: 50 },
    { refetchInterval: POLL_MS },
  );
  // Shared by the three mutations. The returned promise keeps a mutation pending until the stack
  // has been refetched, so the buttons stay disabled and the same gate is not answered twice in
  // between.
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

  // Undefined while the query loads, and also when the run's card is not among those returned.
  // Both cases fall through to the hint about the conversation.
  const gate = stack.data?.cards.find(({ source }) => source.type === 'workflow_run' && source.id === runId);
  // `flatMap` lets an action yield one button or none: an action resolved by some other route is
  // dropped.
  const choices = (gate?.actions ?? []).flatMap(({ resolves, ...action }) => {
    const choice = (choose: () => void) => [{ ...action, choose }];
    const ofRun = { runId, origin: 'room' };
    if (resolves.via === 'runs.approve') {
      const { stepId, approved, seen } = resolves;
      return choice(() => approve.mutate({ ...ofRun, stepId, approved, seen }));
    }
    if (resolves.via === 'runs.advanceStep')
      return choice(() => advance.mutate({ ...ofRun, stepId: resolves.stepId }));
    if (resolves.via !== 'runs.provideInput') return [];
    const { inputId, answer } = resolves;
    // An input action becomes a button only if it carries a ready answer, since there is no field
    // here to type one.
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
            <Button
              key={action.id}
              size={size}
              variant={VARIANTS[style]}
              disabled={approve.isPending || advance.isPending || provide.isPending}
              onClick={action.choose}
            >
              {action.label}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}
