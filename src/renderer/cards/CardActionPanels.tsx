import { CircleHelp } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Link } from 'react-router';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { isFinalRunStatus, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import type { SourceLink } from '#shared/schemas/sourceLink.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';
import { ActionButton, ReplyButton } from './cardActions.tsx';

const CHILD_POLL_MS = 1500;

type Panel = { kind: 'reply'; childRunId?: string } | { kind: 'ask'; question?: string; childRunId?: string };

interface CardActionPanelsProps {
  runId: string;
  sourceLink?: SourceLink;
  feedItemId?: string;
  onActionStarted?: () => void;
  /** Further actions, in the same row. */
  children?: ReactNode;
}

/** Replying to a result and asking about it. Each starts a run of its own, which is followed here. */
export function CardActionPanels({
  runId,
  sourceLink,
  feedItemId,
  onActionStarted,
  children,
}: CardActionPanelsProps) {
  const [panel, setPanel] = useState<Panel | null>(null);
  const [askDraft, setAskDraft] = useState('');
  const reply = api.runs.draftReply.useMutation({
    onSuccess(child) {
      onActionStarted?.();
      setPanel({ kind: 'reply', childRunId: child.runId });
    },
    onError(error) {
      toastError(error);
      setPanel(null);
    },
  });
  const ask = api.runs.askAboutCard.useMutation({
    onSuccess(child, { question }) {
      onActionStarted?.();
      setPanel({ kind: 'ask', question, childRunId: child.runId });
      setAskDraft('');
    },
    onError: toastError,
  });

  function openReply() {
    if (!sourceLink) return;
    setPanel({ kind: 'reply' });
    reply.mutate({ runId, sourceLink, feedItemId });
  }

  function submitAsk() {
    const question = askDraft.trim();
    if (!question || ask.isPending) return;
    setPanel({ kind: 'ask', question });
    ask.mutate({ runId, question });
  }

  const isAsking = panel?.kind === 'ask';
  return (
    <div className="space-y-2">
      <div className="-ml-2.5 flex flex-wrap gap-1">
        {sourceLink && <ReplyButton link={sourceLink} pending={reply.isPending} onClick={openReply} />}
        <ActionButton
          icon={CircleHelp}
          label="Ask about this"
          aria-expanded={isAsking}
          onClick={() => setPanel(isAsking ? null : { kind: 'ask' })}
        />
        {children}
      </div>
      {panel?.childRunId && (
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
            submitAsk();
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
  if (answer) return <MarkdownContent content={answer} />;
  return (
    <p className="flex flex-wrap items-center gap-2 text-ui text-ink-2">
      <RunStatusPill status={run.status} />
      {run.error}
      <Link to={runNotificationUrl(run)} className="rounded-1 font-medium underline">
        {WAITING_RUN_STATUSES.has(run.status) ? 'Review it' : 'Open run'}
      </Link>
    </p>
  );
}
