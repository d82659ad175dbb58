import { CircleHelp } from 'lucide-react';
import { lazy, Suspense, useState, type ReactNode } from 'react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { hasHeldBack, isFinalRunStatus, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import type { SourceLink } from '#shared/schemas/sourceLink.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';
import { ActionButton } from './cardActions.tsx';

const CHILD_POLL_MS = 1500;

// Home shows cards long before anybody asks about one.
const MarkdownContent = lazy(async () => ({
  default: (await import('#renderer/chat/markdown/MarkdownContent.tsx')).MarkdownContent,
}));

type Panel = { kind: 'reply'; childRunId?: string } | { kind: 'ask'; question?: string; childRunId?: string };

interface CardActionsInput {
  /** Null for a card that no run has made, with which none of this can be done. */
  runId: string | null;
  feedItemId?: string;
  /** A question settles nothing, so the card stays where it is. */
  onReplyStarted?: () => void;
}

/** Replying to a result and asking about it. Each starts a run of its own, which `panel` follows. */
export function useCardActions({ runId, feedItemId, onReplyStarted }: CardActionsInput) {
  const [panel, setPanel] = useState<Panel | null>(null);
  const [askDraft, setAskDraft, forgetAsked] = useUnsentText(`run:${runId}:ask`);
  const reply = api.runs.draftReply.useMutation({
    onSuccess(child) {
      onReplyStarted?.();
      setPanel({ kind: 'reply', childRunId: child.runId });
    },
    onError(error) {
      toastError(error);
      setPanel(null);
    },
  });
  const ask = api.runs.askAboutCard.useMutation({
    onSuccess(child, { question }) {
      setPanel({ kind: 'ask', question, childRunId: child.runId });
      forgetAsked(question);
    },
    onError: toastError,
  });

  function submitAsk(text: string) {
    const question = text.trim();
    if (!question || !runId || ask.isPending) return;
    setPanel({ kind: 'ask', question });
    ask.mutate({ runId, question });
  }

  const isAsking = panel?.kind === 'ask';
  return {
    isAsking,
    isReplying: reply.isPending,
    toggleAsk: () => setPanel(isAsking ? null : { kind: 'ask' }),
    ask: submitAsk,
    reply(sourceLink: SourceLink) {
      if (!runId) return;
      setPanel({ kind: 'reply' });
      reply.mutate({ runId, sourceLink, feedItemId });
    },
    panel: panel && (
      <div className="space-y-2">
        {panel.childRunId && (
          <div className="space-y-1.5 rounded-2 bg-well p-3">
            <b className="block wrap-anywhere">{panel.kind === 'ask' ? panel.question : 'Your reply'}</b>
            <ChildRun runId={panel.childRunId} />
          </div>
        )}
        {isAsking && (
          <form
            className="flex gap-2"
            onSubmit={(event) => {
              event.preventDefault();
              submitAsk(askDraft);
            }}
          >
            <Input
              ref={takeFocus}
              aria-label="Your question"
              placeholder="What do you want to know about this result?"
              value={askDraft}
              onChange={(event) => setAskDraft(event.target.value)}
            />
            <Button type="submit" pending={ask.isPending} disabled={!askDraft.trim()}>
              Ask
            </Button>
          </form>
        )}
      </div>
    ),
  };
}

interface CardActionPanelsProps {
  runId: string;
  /** Further actions, in the same row. */
  children?: ReactNode;
}

/** The small things to do with a run's result. */
export function CardActionPanels({ runId, children }: CardActionPanelsProps) {
  const { isAsking, toggleAsk, panel } = useCardActions({ runId });
  return (
    <div className="space-y-2">
      <div className="-ml-2.5 flex flex-wrap gap-1">
        <ActionButton icon={CircleHelp} label="Ask about this" aria-expanded={isAsking} onClick={toggleAsk} />
        {children}
      </div>
      {panel}
    </div>
  );
}

const takeFocus = (element: HTMLElement | null) => element?.focus();

function ChildRun({ runId }: { runId: string }) {
  const { data: run } = api.runs.getById.useQuery(
    { id: runId },
    { refetchInterval: ({ state }) => !(state.data && isFinalRunStatus(state.data.status)) && CHILD_POLL_MS },
  );
  if (!run) return null;
  const answer = run.status === 'completed' && extractRunOutputText(run.outputs);
  if (answer) {
    return (
      <Suspense>
        <MarkdownContent content={answer} />
      </Suspense>
    );
  }
  return (
    <p className="flex flex-wrap items-center gap-2 text-ui text-ink-2">
      <RunStatusPill status={run.status} hasHeldBack={hasHeldBack(run)} />
      {run.error}
      <Link to={runNotificationUrl(run)} className="rounded-1 font-medium underline">
        {WAITING_RUN_STATUSES.has(run.status) ? 'Review it' : 'Open run'}
      </Link>
    </p>
  );
}
