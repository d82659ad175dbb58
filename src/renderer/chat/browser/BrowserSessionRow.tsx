import { AppWindow, FileDown, Globe } from 'lucide-react';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { actionTag, formatBytes, summarizeRow } from '../model/activity/browserRow.ts';
import type { BrowserAction, BrowserDownload, BrowserRun } from '../model/activity/browserRuns.ts';

interface BrowserSessionRowProps {
  run: BrowserRun;
  /** The turn is active and this is what its browser is at. */
  live: boolean;
  compact?: boolean;
}

const count = (total: number, word: string): string => `${total} ${word}${total === 1 ? '' : 's'}`;

/** What an agent did in the browser in one go, and why it was allowed. */
export function BrowserSessionRow({ run, live, compact = false }: BrowserSessionRowProps) {
  const { actions, downloads } = run;
  const summary = summarizeRow(actions, { turnActive: live, downloads: downloads.length });
  const body = (
    <>
      <ActionList actions={actions} live={live} />
      {downloads.length > 0 && <DownloadList downloads={downloads} />}
    </>
  );
  if (!live && !compact) {
    return (
      <Disclosure
        label={
          <>
            <Globe className="size-3.5!" />
            <span>
              {summary.label}
              {downloads.length > 0 && ` · ${count(downloads.length, 'download')}`}
              {summary.refused > 0 && <span className="text-failed-ink"> · {summary.refused} refused</span>}
            </span>
          </>
        }
      >
        {body}
      </Disclosure>
    );
  }
  return (
    <section className="rounded-3 border border-line p-3">
      <h4 className="flex items-center gap-2 text-ui font-medium">
        <Globe className="size-3.5!" />
        Working in the browser
        {live && (
          <span role="status" className="size-1.75 animate-pulse rounded-full bg-running">
            <span className="sr-only">Working</span>
          </span>
        )}
        <span className="ml-auto text-small font-normal text-ink-3">{count(summary.total, 'action')}</span>
      </h4>
      {body}
    </section>
  );
}

const ActionList = ({ actions, live }: { actions: BrowserAction[]; live: boolean }) => (
  <ol className="max-h-64 overflow-auto">
    {actions.map((action) => (
      <ActionRow key={action.key} action={action} live={live} />
    ))}
  </ol>
);

function ActionRow({ action, live }: { action: BrowserAction; live: boolean }) {
  const isRunning = action.status === 'running' && live;
  const tag = actionTag(action.basis);
  const isBad = action.status === 'error' || tag?.tone === 'destructive';
  const note = isRunning ? 'Now' : (tag?.label ?? (isBad ? 'Failed' : undefined));
  return (
    <li
      title={action.error}
      className={cn('flex min-h-6 items-center gap-2 text-ui text-ink-2', isBad && 'text-failed-ink')}
    >
      <AppWindow className="size-3.5!" />
      <span className={cn('min-w-0 truncate', isRunning && 'font-medium text-ink')}>
        {isRunning ? action.runningLabel : action.doneLabel}
      </span>
      {note && (
        <span
          className={cn(
            'ml-auto shrink-0 text-small',
            isRunning ? 'text-done-ink' : isBad ? 'text-failed-ink' : 'text-ink-3',
          )}
        >
          {note}
        </span>
      )}
    </li>
  );
}

const DownloadList = ({ downloads }: { downloads: BrowserDownload[] }) => (
  <div className="mt-2">
    <h5 className="text-small font-medium text-ink-3">Downloaded file{downloads.length === 1 ? '' : 's'}</h5>
    <ul>
      {downloads.map(({ path, name, bytes, read, note }) => (
        <li key={path} className="py-0.5 text-ui">
          <p className="flex items-center gap-2">
            <FileDown className="size-3.5! text-ink-3" />
            <span title={name} className="min-w-0 truncate">
              {name}
            </span>
            <span className="text-small text-ink-3">{formatBytes(bytes)}</span>
            {read && <Pill className="h-4.5">Read</Pill>}
          </p>
          {note && <p className="pl-5.5 text-small text-ink-3">{note}</p>}
        </li>
      ))}
    </ul>
  </div>
);
