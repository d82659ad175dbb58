/*
 * Shows one finished run as an entry with its headline, a short snippet and its output. The
 * snippet comes with the listed run, whereas the full output is fetched by the run's id in a
 * component of its own. Whether the output is open is decided by the parent; whether a long text
 * is expanded is kept here. The helpers for the filter and the headline are exported so that a
 * list can select and search by the same rules.
 */
import { useState } from 'react';
import { Link } from 'react-router';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationName, runNotificationUrl, withoutMarkdown } from '#renderer/shell/runs/watchedRun.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Entry } from '#renderer/ui/Sheet.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { hasHeldBack } from '#shared/schemas/runStatus.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';
import type { ListedRun } from '../jobs/runAttention.ts';

/**
 * Longer texts start out cut. One of 800 characters is shown whole and gets no button.
 */
const COLLAPSED_CHARS = 800;

/** A run that found nothing new has nothing to tell. */
export const isBriefing = ({ status, runSummary }: ListedRun): boolean =>
  (status === 'completed' || status === 'completed_with_errors') && !runSummary?.silent;

/**
 * An empty headline falls back to the run's name as well, as "||" is used.
 */
export const headlineOf = (run: ListedRun): string => run.runSummary?.headline || runNotificationName(run);

export function Briefing({
  run,
  isOpen,
  onToggle,
}: {
  run: ListedRun;
  isOpen: boolean;
  onToggle: () => void;
}) {
  // The name is repeated in the small line only when it differs from the headline. Missing parts
  // are filtered out, so no separator is left standing alone.
  const headline = headlineOf(run);
  const name = runNotificationName(run);
  return (
    <Entry kind="Briefing" time={<RelativeTime iso={run.endTime ?? run.startTime} />}>
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="text-title wrap-anywhere">{headline}</h3>
          <p className="text-small text-ink-3">
            {[name !== headline && name, run.agentName].filter(Boolean).join(' · ')}
          </p>
        </div>
        {run.status === 'completed_with_errors' && (
          <Pill tone="needs">{hasHeldBack(run) ? 'Held back' : 'With errors'}</Pill>
        )}
        <Link to={runNotificationUrl(run)} className={buttonStyles({ variant: 'quiet', size: 'sm' })}>
          Open run
        </Link>
      </div>
      <p className="my-1 line-clamp-3 max-w-176 text-ink-2 wrap-anywhere">
        {withoutMarkdown(run.outputSnippet ?? '')}
      </p>
      <Disclosure label="Output" open={isOpen} onOpenChange={onToggle} contentClassName="max-w-176">
        <Output runId={run.id} />
      </Disclosure>
    </Entry>
  );
}

/**
 * The text is looked at before the error, so output that has already been loaded stays visible
 * when a later fetch fails. Without a text the error's message is shown, or a plain sentence if
 * there was none.
 */
function Output({ runId }: { runId: string }) {
  const { data: run, error, isPending } = api.runs.getById.useQuery({ id: runId });
  if (isPending) return <Spinner label="Loading…" />;
  const text = extractRunOutputText(run?.outputs);
  if (text) return <ExpandableOutputBody text={text} />;
  return <p className="text-ui text-ink-2">{error?.message ?? 'This run ended without a text.'}</p>;
}

function ExpandableOutputBody({ text }: { text: string }) {
  // Starts collapsed with each mount.
  const [isExpanded, setIsExpanded] = useState(false);
  // The cut is made in the Markdown source, before it is rendered.
  const isLong = text.length > COLLAPSED_CHARS;
  return (
    <>
      <MarkdownContent
        content={isLong && !isExpanded ? `${text.slice(0, COLLAPSED_CHARS).trimEnd()}…` : text}
      />
      {isLong && (
        <Button
          size="sm"
          className="mt-2"
          aria-expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {isExpanded ? 'Show less' : 'Show full output'}
        </Button>
      )}
    </>
  );
}
