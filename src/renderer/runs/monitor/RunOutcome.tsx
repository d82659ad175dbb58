/*
 * Chooses the closing row of a run's sheet from its state: a notice, a way to resume, a way to
 * retry steps, or the result with what can be done with it. `RunOutcome` only decides, and each
 * part owns the mutations behind its buttons. The parts hold no copy of the run, so what they show
 * changes when the caller passes a newer `run`. A run that completed with errors gets two parts,
 * its result first and the retry forms below.
 */
import { FileText, MessageSquare } from 'lucide-react';
import { useState } from 'react';
import { Link, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { ActionButton, DraftReplyButton, SourceLinkChip } from '#renderer/cards/cardActions.tsx';
import { CardActionPanels } from '#renderer/cards/CardActionPanels.tsx';
import { useChatFromRun } from '#renderer/cards/useChatFromRun.ts';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { playbookPath } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Input } from '#renderer/ui/Input.tsx';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import { isOutdatedRun } from '#shared/schemas/runStatus.ts';
import { extractRunOutputText, extractSourceLinks, sourceLinkKey } from '#shared/sourceLinks.ts';
import { MonitorRow } from './StepSections.tsx';

/** Why a run stands still or how it has ended, and what the owner can do next. */
export function RunOutcome({ run }: { run: RunState }) {
  // Tested before the status, because an answered run may still carry a status that would pick
  // another row, and the owner should not be asked to act again.
  if (run.isAnswered) {
    return <Notice kind="Waiting" text="You have answered. The run goes on as soon as a place is free." />;
  }
  switch (run.status) {
    case 'queued':
      return <Notice kind="Queued" text="This run starts as soon as a place is free." />;
    case 'cancelled':
      return <Notice kind="Ended" text="This run was cancelled. What it had done by then stays done." />;
    case 'paused':
    case 'interrupted':
      return <Resume run={run} />;
    case 'failed':
      return <Failure run={run} />;
    case 'completed':
    case 'completed_with_errors':
      return (
        <>
          <Result run={run} />
          {run.status === 'completed_with_errors' && <Failure run={run} />}
        </>
      );
    // Other statuses, such as 'running', add no row: the steps and cards above already tell what
    // goes on.
    default:
      return null;
  }
}

const Notice = ({ kind, text }: { kind: string; text: string }) => (
  <MonitorRow kind={kind}>
    <p role="status" className="text-ink-2">
      {text}
    </p>
  </MonitorRow>
);

/**
 * Offers to go on with the same run, and for an outdated one also to start again. The second
 * button takes the accent then, and resuming turns quiet but stays possible.
 */
function Resume({ run }: { run: RunState }) {
  const navigate = useNavigate();
  const resume = api.runs.resume.useMutation({ onError: toastError });
  const again = api.runs.startAgain.useMutation({
    onMutate: fromHere,
    // The id is that of the run just started, not of the `run` shown here. Moving to it is handed
    // to `leadOn`, the value that `onMutate` returned, and is not done directly.
    onSuccess({ runId, playbookId }, _sent, leadOn) {
      leadOn('Workflow run started', () => void navigate(runNotificationUrl({ id: runId, playbookId })));
    },
    onError: toastError,
  });
  // A run with an empty `playbookId` is not offered "Run again", even when it is outdated.
  const isOutdated = run.playbookId !== '' && isOutdatedRun(run);
  // Shared by both buttons, so while one request is under way the other button shows as pending
  // too.
  const isPending = resume.isPending || again.isPending;
  return (
    <MonitorRow kind="Stopped">
      <p role="status">{run.error ?? 'This run has stopped. It can go on from where it was.'}</p>
      <div className="flex gap-2">
        {isOutdated && (
          <Button
            variant="accent"
            size="sm"
            pending={isPending}
            onClick={() => again.mutate({ runId: run.id })}
          >
            Run again
          </Button>
        )}
        <Button
          variant={isOutdated ? 'quiet' : 'accent'}
          size="sm"
          pending={isPending}
          onClick={() => resume.mutate({ runId: run.id })}
        >
          {isOutdated ? 'Go on where it stopped' : 'Resume'}
        </Button>
      </div>
    </MonitorRow>
  );
}

/**
 * Serves 'failed' and 'completed_with_errors' alike, and `hasFailed` sets the wording and colour
 * apart. Each offered step gets a form of its own, but all forms share one mutation, so a retry
 * under way disables every one of them.
 */
function Failure({ run }: { run: RunState }) {
  const retry = api.runs.retryStep.useMutation({ onError: toastError });
  // Drafts by step id, so that several failed steps keep separate notes. A step without an entry
  // reads as an empty string.
  const [notes, setNotes] = useState<Record<string, string>>({});
  const hasFailed = run.status === 'failed';
  // With steps completed, failed, failed, two forms are offered. With three completed steps,
  // `slice(-1)` offers the third alone. With no steps the list is empty, and a link to the
  // workflow takes its place if the run has a `playbookId`.
  const failed = run.steps.filter(({ status }) => status === 'failed');
  // A run can fall short without any of its steps failing.
  const offered = failed.length > 0 ? failed : run.steps.slice(-1);
  return (
    <MonitorRow kind={hasFailed ? 'Failed' : run.hasHeldBack ? 'Held' : 'Problems'}>
      <p
        role="alert"
        className={`wrap-anywhere whitespace-pre-line ${hasFailed ? 'text-failed-ink' : 'text-needs-ink'}`}
      >
        {run.error || (hasFailed ? 'Run failed' : 'The result did not pass all of its checks.')}
      </p>
      {offered.length === 0 && run.playbookId && (
        <>
          <p className="text-ink-2">No step had begun. Mend the cause, then run the workflow again.</p>
          <Link to={playbookPath(run.playbookId)} className={buttonStyles({ size: 'sm' })}>
            Open workflow
          </Link>
        </>
      )}
      {offered.map((step) => (
        <form
          key={step.id}
          className="flex items-end gap-2"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            // A note of blanks is trimmed to nothing and sent as undefined. The draft is cleared
            // on success only, so a failed request keeps the text for another try. Spreading the
            // `notes` of this render loses nothing, because the inputs are disabled while the
            // retry is pending.
            retry.mutate(
              { runId: run.id, stepId: step.id, note: notes[step.id]?.trim() || undefined },
              { onSuccess: () => setNotes({ ...notes, [step.id]: '' }) },
            );
          }}
        >
          <label className="grid min-w-0 flex-1 gap-1 text-ui font-medium">
            Step {run.steps.indexOf(step) + 1}: {step.name}
            <Input
              className="font-normal"
              placeholder="Optional: describe what to do differently…"
              disabled={retry.isPending}
              value={notes[step.id] ?? ''}
              onChange={(event) => setNotes({ ...notes, [step.id]: event.target.value })}
            />
          </label>
          <Button type="submit" disabled={retry.isPending}>
            {run.hasHeldBack ? 'Review' : 'Retry'}
          </Button>
        </form>
      ))}
    </MonitorRow>
  );
}

function Result({ run }: { run: RunState }) {
  const navigate = useNavigate();
  const utils = api.useUtils();
  const chat = useChatFromRun();
  const save = api.runs.saveOutputAsDocument.useMutation({
    // Also runs when the document existed before: `created` is false then and only the wording
    // differs. The list of artifacts is invalidated in both cases.
    onSuccess({ artifactId, name, created }) {
      void utils.artifacts.list.invalidate();
      toast.success(created ? `Saved as “${name}”` : `This is already saved as “${name}”`, {
        ...offer('Open', () => void navigate(`/artifacts/${artifactId}`)),
      });
    },
    onError: toastError,
  });
  const openChat = () =>
    chat.begin({ runId: run.id, agentId: run.agentId, title: `Results: ${run.playbookName || 'Run'}` });
  // Step results are shown with their steps, so the run's own output is printed here only if no
  // step has a result. "Save as document" below reads the output again for itself, and so is
  // offered even when this is false.
  const answer = !run.steps.some(({ result }) => result) && extractRunOutputText(run.outputs);
  const links = extractSourceLinks(run.outputs);
  return (
    <MonitorRow isContinued>
      {answer && <MarkdownContent content={answer} />}
      {links.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {links.map((link) => (
            <SourceLinkChip key={`${sourceLinkKey(link)}:${link.direction}`} link={link} />
          ))}
        </div>
      )}
      {run.artifactId && (
        <Link to={`/artifacts/${run.artifactId}`} className={buttonStyles({ size: 'sm' })}>
          <FileText />
          Open document
        </Link>
      )}
      <CardActionPanels runId={run.id}>
        <DraftReplyButton run={run} />
        {extractRunOutputText(run.outputs)?.trim() && (
          <ActionButton
            icon={FileText}
            label="Save as document"
            pending={save.isPending}
            onClick={() => save.mutate({ runId: run.id, workspaceId: run.workspaceId })}
          />
        )}
        <ActionButton
          icon={MessageSquare}
          label="Continue in chat"
          pending={chat.isPending}
          onClick={openChat}
        />
      </CardActionPanels>
    </MonitorRow>
  );
}
