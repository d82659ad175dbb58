/*
 * Runs the safe test of a whole draft and tracks it as one state. A start sends a single mutation,
 * whose answer or error is turned into the next state and perhaps a toast; cancel drops that call
 * and then has the server end its compile session. The controller kept in the ref marks the
 * current call, so an answer counts only while its own controller is still there. A separate
 * predicate decides whether a build may start by itself.
 */
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { BuildPlaybookResult } from '#shared/schemas/buildResult.ts';

type BuildState = 'idle' | 'running' | 'backgrounded' | 'complete' | 'failed' | 'cancelled';
type Failure = Pick<BuildPlaybookResult, 'observation' | 'recommendedChange'>;

export function buildFailureMessage({ recommendedChange: change, observation }: Failure): string {
  if (change?.kind === 'ask_user' && change.userQuestion) return change.userQuestion;
  // An empty stop reason falls through to the observation, and an empty observation to the general
  // sentence below.
  const detail = (change?.kind === 'stop' && change.reason) || observation;
  return detail
    ? `Couldn’t start the safe test — ${detail}`
    : 'Couldn’t start the safe test. Please try again in a moment.';
}

function deriveBuildOutcome(
  input:
    | { kind: 'error'; aborted: boolean; message: string }
    | { kind: 'result'; result: BuildPlaybookResult },
): { state: BuildState; toastError?: string } | undefined {
  if (input.kind === 'error') {
    // An aborted call gives no outcome, as cancel has already set the state.
    return input.aborted ? undefined : { state: 'failed', toastError: `Build failed: ${input.message}` };
  }
  const { ok, status } = input.result;
  // The owner has stopped it from one of its cards, and needs no telling.
  if (status === 'cancelled') return { state: 'cancelled' };
  if (!ok) return { state: 'failed', toastError: buildFailureMessage(input.result) };
  // With ok true, any status but the two completed ones counts as still going on in the
  // background.
  return { state: status === 'completed' || status === 'completed_with_skips' ? 'complete' : 'backgrounded' };
}

interface BuildOptions {
  workspaceId: string;
  authoringSessionId: string;
  activeCompileSessionId: string | null;
}

/** The safe test of the whole draft. */
export function useMultiStepBuild({ activeCompileSessionId, ...ids }: BuildOptions) {
  const { authoring } = api.useUtils().client;
  const [state, setState] = useState<BuildState>('idle');
  const call = useRef<AbortController>(undefined);
  // Set during render, so React renders again at once; the state is then no longer 'backgrounded',
  // which ends the loop.
  if (state === 'backgrounded' && !activeCompileSessionId) setState('complete');

  function abort(): void {
    call.current?.abort();
    call.current = undefined;
  }

  async function start(): Promise<void> {
    // The ref changes at once, unlike state, so two clicks before the next render still send one
    // call.
    if (call.current || state === 'backgrounded') return;
    const mine = new AbortController();
    const { signal } = mine;
    call.current = mine;
    setState('running');
    const outcome = await authoring.runBuildPlaybook.mutate(ids, { signal }).then(
      (result) => deriveBuildOutcome({ kind: 'result', result }),
      ({ message }: Error) => deriveBuildOutcome({ kind: 'error', aborted: signal.aborted, message }),
    );
    // By now cancel may have cleared the ref or a later start replaced it; a late answer must not
    // overwrite their state.
    if (call.current !== mine) return;
    call.current = undefined;
    if (outcome) setState(outcome.state);
    if (outcome?.toastError) toast.error(outcome.toastError);
  }

  async function endBuild(): Promise<void> {
    // A build that has only just begun is not known here yet.
    const compileSessionId =
      activeCompileSessionId ?? (await authoring.get.query(ids)).activeCompileSessionId;
    if (!compileSessionId) return;
    await authoring.cancelCompileSession.mutate({
      workspaceId: ids.workspaceId,
      compileSessionId,
      reason: 'user cancelled multi-step build',
    });
  }

  return {
    state,
    /** Also while a build runs that the planner or a step's button has started. */
    isTesting: state === 'running' || state === 'backgrounded' || activeCompileSessionId !== null,
    start: () => void start(),
    cancel(): void {
      abort();
      setState('cancelled');
      // If the server cannot be told, a toast says so and the state stays 'cancelled'.
      endBuild().catch(toastError);
    },
  };
}

/** Each revision is built by itself at most once, and only while nothing else goes on. */
export function shouldAutoStartGroundedBuild(input: {
  groundedCompile: boolean;
  sessionId: string | undefined;
  recommendedNextAction: string | undefined;
  pendingInputCount: number;
  hasPendingPanel: boolean;
  chatStreaming: boolean;
  isTesting: boolean;
  lastAutoBuiltRevision: number | undefined;
  revision: number;
}): boolean {
  // At revision 4, a last built revision of 3 or undefined allows a start and 4 does not, so the
  // caller has to record each revision that it builds.
  return (
    input.groundedCompile &&
    Boolean(input.sessionId) &&
    input.recommendedNextAction === 'start_build' &&
    input.pendingInputCount === 0 &&
    !input.hasPendingPanel &&
    !input.chatStreaming &&
    !input.isTesting &&
    input.lastAutoBuiltRevision !== input.revision
  );
}
