/*
 * Closes onboarding, either with a plain farewell or with the first run of the new playbook.
 * Without a created playbook there is one button to Home. Otherwise DataSourceGate polls what is
 * still needed and hands the collected inputs to startRun, and once the start mutation has left
 * its idle state the gate gives way to the run view. That view shows the schedule prompt for an
 * installed pack and, when a run id has come back, the live progress. The ids come from the flow
 * state, and exits from these screens go through onLeave.
 */
import { Check } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { playbookPath } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { StepSections } from '#renderer/runs/monitor/StepSections.tsx';
import { useRunMonitor } from '#renderer/runs/monitor/useRunMonitor.ts';
import { SetupQuestion } from '#renderer/runs/playbook/SetupQuestions.tsx';
import { CredentialEditor } from '#renderer/settings/credentials/CredentialEditor.tsx';
import { useCredentialRows } from '#renderer/settings/credentials/CredentialsTable.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { depOf, USE_CASES } from '#shared/onboarding/index.ts';
import { ROWS, Step } from '#renderer/ui/Step.tsx';
import type { FlowProps } from '../WizardPage.tsx';
import { Tile } from './ConnectStep.tsx';
import type { FlowState } from './flow.ts';
import { useConnectEntry } from '#renderer/connections/setup/useConnectEntry.tsx';

/**
 * Readiness is asked for again at this interval, so a need that is met outside this screen shows
 * up without a click.
 */
const READINESS_POLL_MS = 1500;

export function FirstRunStep({ state, workspaceId, onLeave }: FlowProps & { state: FlowState }) {
  const { createdPlaybookId: playbookId, createdAgentId: agentId, installedPackId: packId } = state;
  const start = api.runs.start.useMutation();
  // A ref changes at once, while start.isIdle changes only with the next render. Without it, the
  // automatic start and a click on "Run anyway" in between could start two runs.
  const hasStarted = useRef(false);
  // A link in a dialog or in the run leads out of onboarding.
  const { key, pathname, search } = useLocation();
  // The router gives each navigation a new key. The initial state holds on to the key seen at
  // mount, so a different key later means that something inside the step has navigated.
  const [firstKey] = useState(key);
  // Reads the path and onLeave of the latest render, so neither has to be a dependency of the
  // effect below. Only the move itself triggers it.
  const followLink = useEffectEvent(() => void onLeave(pathname + search));
  const hasMoved = key !== firstKey;
  // Fires when hasMoved turns true. It stays true on later navigations unless the first key comes
  // back, so onLeave is not called again for each of them.
  useEffect(() => {
    if (hasMoved) followLink();
  }, [hasMoved]);

  // The hooks above have to stay above this return, since React needs them in the same order on
  // each render. Below it, playbookId is known to be a string.
  if (!playbookId) {
    return (
      <Step
        title="You're all set"
        text="Nothing has to run now. Ask Tavrin for anything on Home."
        actions={
          <Button variant="accent" onClick={() => void onLeave('/')}>
            Go to Home
          </Button>
        }
      />
    );
  }
  // Called by the gate, from its effect or from its button. The ref is not reset after a failed
  // start, so the error view sends the owner to the workflow's page instead of offering a retry
  // here. A missing or null agentId spreads nothing, which leaves the key out of the request.
  const startRun = (inputs: Record<string, unknown>) => {
    if (hasStarted.current) return;
    hasStarted.current = true;
    start.mutate({ workspaceId, playbookId, inputs, force: true, ...(agentId && { agentId }) });
  };
  const openWorkflow = () => void onLeave(playbookPath(playbookId));
  // Idle lasts until the first mutate call. After that the gate is unmounted, and its readiness
  // polling ends with it.
  if (start.isIdle)
    return (
      <DataSourceGate {...{ state, workspaceId, playbookId }} onReady={startRun} onLater={openWorkflow} />
    );

  const runId = start.data?.runId;
  // Picks the inbox wording for the prompt when the installed pack belongs to a use case that
  // depends on email. Without a packId the result does not matter, because the prompt is not
  // rendered then.
  const watchMode = USE_CASES.some(({ id, pack }) => pack === packId && depOf(id) === 'email');
  return (
    <Step
      key="run"
      title={start.isError ? 'Your kit is set up' : 'Your first run'}
      text={
        start.isError
          ? 'Its first run did not start. You can run it from its page.'
          : 'You need not wait here: the run goes on, and its result is kept.'
      }
      error={start.error?.message}
      actions={
        <>
          {runId && (
            <Button onClick={() => void onLeave(runNotificationUrl({ id: runId, playbookId }))}>
              Open the run
            </Button>
          )}
          <Button variant="accent" onClick={openWorkflow}>
            Open the workflow
          </Button>
        </>
      }
    >
      {packId && <EnableDigestPrompt {...{ workspaceId, packId, watchMode }} />}
      {start.isPending && <LoadingRows />}
      {runId && <WatchedRun runId={runId} />}
    </Step>
  );
}

/**
 * Follows one run through useRunMonitor and shows its sections in brief. Approvals and panels are
 * not answered here: the text sends the owner to the run's own page.
 */
function WatchedRun({ runId }: { runId: string }) {
  const { state } = useRunMonitor(runId);
  const { run, pendingApproval, pendingPanel } = state;
  if (!run) return <LoadingRows />;
  return (
    <div className="border-t border-line pt-3">
      <p className="flex items-center gap-2 text-ui text-ink-2">
        <RunStatusPill status={run.status} />
        {(pendingApproval ?? pendingPanel) && 'It waits for you. Open the run to answer.'}
        {run.status === 'failed' && 'Open the run to see why, and to try again.'}
      </p>
      <div className="-mx-4">
        <StepSections state={state} run={run} detailed={false} />
      </div>
    </div>
  );
}

interface GateProps {
  state: FlowState;
  workspaceId: string;
  playbookId: string;
  /**
   * Receives the answers keyed by inputName. Both callers wait for isAnswered, so no value in it
   * is null.
   */
  onReady: (inputs: Record<string, unknown>) => void;
  onLater: () => void;
}

/** Holds the first run back until it has something to work with, so that it does not come back empty. */
function DataSourceGate({ state, workspaceId, playbookId, onReady, onLater }: GateProps) {
  const { installedPackId: packId, installedPackName, approved } = state;
  const { isLoaded, statusOf, connect, dialog } = useConnectEntry();
  const credentials = useCredentialRows(workspaceId);
  // The source type whose key is being edited, or undefined while the editor is closed.
  const [keyOf, setKeyOf] = useState<string>();
  // With a stale time of zero, a cached answer is fetched anew on mount. isKnown waits for that
  // fetch, so an old list does not start the run.
  const asked = api.solutionPacks.setupInputsOfPlaybook.useQuery(
    { workspaceId, playbookId },
    { staleTime: 0 },
  );
  const readiness = api.solutionPacks.readiness.useQuery(
    { workspaceId, packId: packId ?? '' },
    { staleTime: 0, refetchInterval: READINESS_POLL_MS },
  );
  // Items that do not block are dropped here, so they neither get a tile nor delay the start.
  const items = readiness.data?.items.filter(({ blocking }) => blocking) ?? [];
  const keys = items.filter((item) => item.kind === 'credential');
  // A pack names its connections through its blocking readiness items. Without a pack, the
  // connections come from the proposal that the owner approved.
  const sources = packId
    ? items.flatMap((item) =>
        item.kind === 'connection' ? { integrationId: item.integrationId, name: item.label } : [],
      )
    : (approved?.requiredConnections ?? []);
  const questions = asked.data ?? [];
  // Needed because the lists below are empty while loading, and every() is true for an empty list.
  // Without this check the run would start before its needs were known.
  const isKnown = isLoaded && asked.isFetchedAfterMount && readiness.isFetchedAfterMount;
  // An answer of null counts as open. A playbook without questions passes as soon as isKnown is
  // true.
  const isAnswered = isKnown && questions.every(({ value }) => value !== null);
  // All three kinds of need have to be met. With no questions, one satisfied key and one source
  // still "connecting", this is false; when that source turns "connected" it becomes true and the
  // effect below starts the run.
  const isReady =
    isAnswered &&
    keys.every((key) => key.state === 'satisfied') &&
    sources.every(({ integrationId }) => statusOf(integrationId) === 'connected');
  // Turns the question list into one object: an inputName of "topic" with the value "tea" becomes
  // { topic: "tea" }.
  const run = () => onReady(Object.fromEntries(questions.map(({ inputName, value }) => [inputName, value])));
  // Lets the effect depend on isReady alone and still send the answers of the latest render.
  const runNow = useEffectEvent(run);
  useEffect(() => {
    if (isReady) runNow();
  }, [isReady]);

  // Credential ids end in a colon and the source type. The colon is part of the match, so "search"
  // does not find an id ending in ":research". Without a source type nothing is found.
  const rowOf = (sourceTypeId?: string) =>
    credentials.rows?.find(({ id }) => sourceTypeId && id.endsWith(`:${sourceTypeId}`));
  // Looked up on each render, so the editor gets the current row, and stays closed if the key has
  // no row.
  const edited = rowOf(keyOf);
  return (
    <Step
      title={`${installedPackName ?? 'Your kit'} is set up`}
      text="Its first run starts as soon as it has what it needs."
      error={(asked.error ?? readiness.error)?.message}
      actions={
        <>
          <Button variant="quiet" onClick={onLater}>
            Do this later
          </Button>
          <Button disabled={!isAnswered} onClick={run}>
            Run anyway
          </Button>
        </>
      }
    >
      {!isKnown && <LoadingRows />}
      {sources.length + keys.length > 0 && (
        <div className={ROWS}>
          {sources.map(({ integrationId, name }) => (
            <Tile
              key={integrationId}
              icon="plug"
              label={name}
              sub="Where it gets its data"
              isConnected={statusOf(integrationId) === 'connected'}
              isBusy={statusOf(integrationId) === 'connecting'}
              onClick={() => void connect(integrationId, name)}
            />
          ))}
          {keys.map(({ id, sourceTypeId, state: found }) => (
            <Tile
              key={id}
              icon="key"
              label={`${rowOf(sourceTypeId)?.name ?? 'API'} key`}
              sub="Your own key, stored in your keychain"
              word="Add key"
              isConnected={found === 'satisfied'}
              onClick={() => setKeyOf(sourceTypeId)}
            />
          ))}
        </div>
      )}
      {questions.map((question) => (
        <SetupQuestion key={question.inputName} {...question} workspaceId={workspaceId} />
      ))}
      {dialog}
      {edited && (
        <CredentialEditor
          row={edited}
          workspaceId={workspaceId}
          onClose={() => setKeyOf(undefined)}
          onChanged={() => {
            // Closes the editor first, then refreshes the rows and the readiness, so the tile need
            // not wait for the next poll.
            setKeyOf(undefined);
            credentials.refreshAll();
            void readiness.refetch();
          }}
        />
      )}
    </Step>
  );
}

/**
 * Offers to switch on the pack's schedule, and confirms it once it is on. The rest parameter
 * gathers workspaceId and packId, which serve as the input of both the query and the mutation;
 * watchMode changes the wording only.
 */
function EnableDigestPrompt({
  watchMode = false,
  ...pack
}: {
  workspaceId: string;
  packId: string;
  watchMode?: boolean;
}) {
  const { data: schedule, refetch } = api.solutionPacks.packSchedule.useQuery(pack, { staleTime: 0 });
  const enable = api.solutionPacks.enablePackSchedule.useMutation({
    // Returning the refetch keeps the mutation pending until the new schedule has arrived, so the
    // button does not become clickable again in between.
    onSuccess: () => refetch(),
    onError: toastError,
  });
  // Covers both a query that is still loading and a pack without a schedule: the prompt takes up
  // no room in either case.
  if (!schedule) return null;
  if (schedule.enabled) {
    return (
      <p role="status" className="flex gap-2 text-ui text-done-ink">
        <Check className="mt-px shrink-0" />
        <span>
          <b className="font-medium">{schedule.name}</b> runs on its schedule — results land on Home.
        </span>
      </p>
    );
  }
  // The middle text starts with a space because it is joined to the schedule's name below, as in
  // "Morning brief" + " can run on a schedule…".
  const [title, line, button] = watchMode
    ? [
        'Keep watching my inbox?',
        ' can review new mail on its schedule. Results land on Home; sending stays under your control.',
        'Keep watching',
      ]
    : [
        'Run this every day?',
        ' can run on a schedule, so fresh results greet you each morning.',
        'Run daily',
      ];
  return (
    <div className="flex items-center gap-4">
      <div className="flex-1">
        <h2 className="text-title">{title}</h2>
        <p className="text-ui text-ink-2">{schedule.name + line}</p>
      </div>
      <Button pending={enable.isPending} onClick={() => enable.mutate(pack)}>
        {enable.isPending ? 'Enabling…' : button}
      </Button>
    </div>
  );
}
