/*
 * Shows one browser's live page together with the controls for watching it, taking it over and
 * answering the agent's request for help. The server's state decides who has the page; this
 * component keeps only two local notes, a click made while watching and an input problem. Each
 * button sends a mutation, which first waits for typed input to drain and then applies the state
 * that comes back. `LivePage` reports clicks, problems and leaving through callbacks.
 */
import { Hand, Maximize2, Minimize2, X } from 'lucide-react';
import { useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { WITHOUT_SANDBOX_NOTICE, type BrowserHandOff } from '#shared/browser/liveView.ts';
import type { InputQueue } from './input.ts';
import { LivePage } from './LivePage.tsx';
import { PageAddress } from './PageAddress.tsx';
import type { ShownBrowser } from './useBrowserLiveState.ts';

/** A page that takes no input must not keep the owner from leaving it. */
const DRAIN_MAX_MS = 3_000;

/**
 * Typed as a full record, so a new reason does not compile until it has a title.
 */
const HAND_OFF_TITLES: Record<BrowserHandOff['reason'], string> = {
  sign_in: 'This website needs you to sign in',
  code: 'This website needs a code from you',
  human_check: 'This website wants to see that you are human',
  other: 'The agent needs your help on this page',
};

/** One browser's page, who has it, and the ways to change that. */
export function BrowserLiveView({ state, applyState, mode }: ShownBrowser & { mode: 'dock' | 'sheet' }) {
  const { connectionId, handOff, pageUrl, pageTitle, activity } = state;
  // A hand-off gives the owner the page even when `state.control` is false.
  const control = state.control || handOff !== null;
  const isSheet = mode === 'sheet';
  // Sits on Continue during a hand-off and on the control button otherwise, so leaving the page
  // puts the keyboard focus on the button that matters next.
  const mainButton = useRef<HTMLButtonElement>(null);
  const [wasPressedInVain, setWasPressedInVain] = useState(false);
  const [inputProblem, setInputProblem] = useState<string | null>(null);

  // Shared with `LivePage` and read just before a mutation is sent.
  const queueRef = useRef<InputQueue>(null);
  // Each of these ends the queue, and what was typed just before must still arrive.
  const onMutate = () =>
    Promise.race([
      queueRef.current?.drained(),
      new Promise<void>((resolve) => setTimeout(resolve, DRAIN_MAX_MS)),
    ]);
  // Shared by all three mutations, so each one waits for the input, applies the returned state and
  // reports failure in the same way.
  const answered = { onMutate, onSuccess: applyState, onError: toastError };
  const setLiveView = api.browser.setLiveView.useMutation(answered);
  const setControl = api.browser.setControl.useMutation(answered);
  const answerHandOff = api.browser.answerHandOff.useMutation(answered);
  // Both notes describe the situation before the switch, so they are cleared even before the
  // server answers.
  const switchControl = () => {
    setWasPressedInVain(false);
    setInputProblem(null);
    setControl.mutate({ connectionId, control: !control });
  };

  // Having control outranks the hint about a vain click, and the hint outranks the agent's
  // activity. The hint stays until control is switched.
  const status = control
    ? 'You have the page, and the agent waits. Click in it to type; Esc leaves it.'
    : wasPressedInVain
      ? 'You are only watching. Take control to click and type.'
      : (activity ?? 'You are watching the agent’s browser.');

  // During a hand-off the resize and close buttons are gone, which leaves Continue and Skip as the
  // ways out here. Both depend on the same pending mutation, so a second answer cannot be clicked
  // while the first is still draining input or on its way. The input problem is shown only to
  // someone who has control, since a watcher sends nothing.
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col px-3 pb-3">
      <div className="flex h-12 shrink-0 items-center gap-1">
        <div className="mr-auto min-w-0 pl-0.5">
          <p className="truncate text-ui font-medium">{pageTitle ?? 'Browser'}</p>
          {pageUrl && <PageAddress address={pageUrl} />}
        </div>
        {!handOff && (
          <>
            <IconButton
              icon={isSheet ? Minimize2 : Maximize2}
              label={isSheet ? 'Shrink the live view' : 'Enlarge the live view'}
              onClick={() => setLiveView.mutate({ connectionId, open: true, expanded: !isSheet })}
            />
            <IconButton
              icon={X}
              label={control ? 'Hand back and close' : 'Close the live view'}
              onClick={() => setLiveView.mutate({ connectionId, open: false })}
            />
          </>
        )}
      </div>
      {handOff && (
        <div className="mb-3 flex shrink-0 gap-2.5 rounded-2 bg-needs-tint px-3 py-2 text-ui">
          <Hand className="mt-px text-needs-ink" />
          <div className="max-h-24 min-w-0 overflow-auto wrap-anywhere">
            <p className="font-semibold text-needs-ink">{HAND_OFF_TITLES[handOff.reason]}</p>
            <p>{handOff.message}</p>
          </div>
        </div>
      )}
      <LivePage
        {...{ connectionId, control, queueRef }}
        hasPage={pageUrl !== null}
        onPressWithoutControl={() => setWasPressedInVain(true)}
        onInputProblem={setInputProblem}
        onLeave={() => mainButton.current?.focus()}
      />
      <div className="mt-3 flex shrink-0 items-center gap-2">
        {handOff ? (
          <>
            <Button
              ref={mainButton}
              variant="accent"
              pending={answerHandOff.isPending}
              onClick={() => answerHandOff.mutate({ connectionId, outcome: 'continued' })}
            >
              Continue
            </Button>
            <Button
              disabled={answerHandOff.isPending}
              onClick={() => answerHandOff.mutate({ connectionId, outcome: 'skipped' })}
            >
              Skip
            </Button>
          </>
        ) : (
          <Button
            ref={mainButton}
            variant={control ? 'accent' : 'outline'}
            pending={setControl.isPending}
            onClick={switchControl}
          >
            {control ? 'Hand back' : 'Take control'}
          </Button>
        )}
        <p
          role="status"
          className={cn(
            'ml-1 min-w-0 text-small',
            wasPressedInVain && !control ? 'font-medium' : 'text-ink-2',
          )}
        >
          {status}
        </p>
      </div>
      {control && inputProblem && (
        <p role="alert" className="mt-2 shrink-0 text-small text-failed-ink">
          Your input didn't reach the page. {inputProblem}
        </p>
      )}
      {state.withoutSandbox && (
        <p className="mt-2 shrink-0 text-small text-ink-3">{WITHOUT_SANDBOX_NOTICE}</p>
      )}
    </div>
  );
}
