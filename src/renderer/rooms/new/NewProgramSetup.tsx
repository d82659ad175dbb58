/*
 * Walks the owner through creating a room in steps, around one draft held by `useSetupDraft`.
 * Without a `copy` in that draft the description form is shown; with one, `wizardStep` picks which
 * of the three review steps is drawn. The steps share the same form object and move through
 * `open`, which is also what the header buttons call. The address can steer the start: `fresh`
 * goes back to the description, and submitting a description clears the query.
 */
import { Check } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useSearchParams } from 'react-router';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Page } from '#renderer/ui/Page.tsx';
import { AccountsStep } from './AccountsStep.tsx';
import { DescribeRoom, OtherRooms } from './DescribeRoom.tsx';
import { ResponsibilitiesStep } from './ResponsibilitiesStep.tsx';
import { RoomStep } from './RoomStep.tsx';
import { useSetupDraft } from './useSetupDraft.ts';

const WIZARD_STEPS = [
  { number: 1, label: 'Describe' },
  { number: 2, label: 'Room and team' },
  { number: 3, label: 'Responsibilities' },
  { number: 4, label: 'Connect and start' },
] as const;

/**
 * Without `onOpen` all buttons are disabled. With it, the owner can go back but not ahead: at step
 * 3, steps 1 and 2 show a check and can be opened, 3 is marked as current and 4 stays disabled.
 */
function StepHeader({ current, onOpen }: { current: number; onOpen?: (step: number) => void }) {
  return (
    <nav aria-label="Steps" className="mb-3 flex shrink-0 flex-wrap items-center gap-1 text-ui">
      <p className="kind mr-auto">Create a room</p>
      {WIZARD_STEPS.map(({ number, label }) => (
        <button
          key={number}
          type="button"
          aria-current={number === current ? 'step' : undefined}
          disabled={!onOpen || number > current}
          onClick={() => onOpen?.(number)}
          className={cn(
            'flex h-7 items-center gap-1.5 rounded-2 px-2 live:hover:bg-hover',
            number === current ? 'font-semibold' : 'text-ink-2',
          )}
        >
          <span
            className={cn(
              'grid size-4.5 place-items-center rounded-full text-small',
              number <= current ? 'bg-accent text-accent-on' : 'border border-line-2',
            )}
          >
            {number < current ? <Check className="size-3!" /> : number}
          </span>
          {label}
        </button>
      ))}
    </nav>
  );
}

/** From a description, through the draft that the owner reviews, to a room at work. */
export function NewProgramSetup() {
  const [query, setQuery] = useSearchParams();
  const isFresh = query.has('fresh');
  // The flag is true only when the address has neither `fresh` nor `pack`. Clearing the query
  // turns it true on the next render.
  const form = useSetupDraft(useActiveProjectId(), !isFresh && !query.has('pack'));
  // Read from the draft at the first render only. After that this state drives the text box, and
  // each change is written to both places.
  const [intent, setIntent] = useState(form.keptIntent);
  const [material, setMaterial] = useUnsentText('new room:material');
  // Never 1: the first step is shown because there is no `copy`, not because of this number.
  const [wizardStep, setWizardStep] = useState(2);
  function open(step: number) {
    // Going to step 1 means giving up the draft in the form. The number is still set to 2, so the
    // next draft opens at its first review step.
    if (step === 1) form.backToIntent();
    setWizardStep(Math.max(2, step));
  }
  // Asked for once: a reload of the window goes on with the draft that was made since.
  const startOver = useEffectEvent(() => {
    open(1);
    // Replaces the history entry, so that Back does not return to the `fresh` address and start
    // over again.
    setQuery({}, { replace: true });
  });
  // Runs on mount and whenever `fresh` appears while the page is open. Clearing the query runs it
  // once more, with `isFresh` false and nothing to do.
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- follows the address
    if (isFresh) startOver();
  }, [isFresh]);

  const { copy } = form;
  // Without this, the description form would show for as long as `copy` is still empty.
  if (form.isRestoring) return null;
  if (!copy) {
    return (
      <Page measure="question">
        <StepHeader current={1} />
        <DescribeRoom
          text="Describe the outcome in everyday language. Tavrin will choose the team, responsibilities, and tools for you to review."
          intent={intent}
          onChange={(text) => {
            setIntent(text);
            form.keepIntent(text);
          }}
          error={form.error}
          action={form.isDrafting ? 'Drafting your room…' : 'Draft my room'}
          isPending={form.isDrafting}
          onSubmit={(text) => {
            // Drops `pack` or any other parameter before drafting, so the address no longer asks
            // for something else.
            setQuery({}, { replace: true });
            form.draftFrom(text);
          }}
        />
        <OtherRooms intent={intent} />
      </Page>
    );
  }
  // From step 2, `onBack` is `open(1)` and so leaves the draft; from step 3 it only shows step 2
  // again.
  const step = { form, copy, onBack: () => open(wizardStep - 1), onNext: () => open(wizardStep + 1) };
  // The header sits inside the fieldset too, so its buttons are also locked while any of these
  // runs.
  const isBusy = form.isRevising || form.isSaving || form.isCreating;
  return (
    <main className="flex min-h-0 flex-1 justify-center pt-(--bar) pr-7 pb-6 pl-8">
      {/* An answer replaces the plan, so nothing is edited while one is awaited. */}
      <fieldset disabled={isBusy} className="flex min-h-0 max-w-168 min-w-0 flex-1 flex-col">
        <StepHeader current={wizardStep} onOpen={open} />
        {wizardStep === 2 && <RoomStep {...step} />}
        {wizardStep === 3 && <ResponsibilitiesStep {...step} />}
        {wizardStep === 4 && <AccountsStep {...step} material={material} onMaterialChange={setMaterial} />}
      </fieldset>
    </main>
  );
}
