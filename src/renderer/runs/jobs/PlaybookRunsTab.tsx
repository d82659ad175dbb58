import type { ReactNode } from 'react';
import { useNavigate, useParams } from 'react-router';
import { placeBefore } from '#renderer/shell/shownPlaces.ts';
import { PlaybookRunMonitor } from '../plan/PlaybookRunMonitor.tsx';
import { RunsTable } from './RunsTable.tsx';

interface PlaybookRunsTabProps {
  playbookId: string;
  onRunNow?: () => void;
  runStarting: boolean;
  basePath?: string;
  /** Ends the heading of an open run. */
  aside?: ReactNode;
}

/** A playbook's runs, or the one that the address names. */
export function PlaybookRunsTab({ playbookId, basePath, aside, ...table }: PlaybookRunsTabProps) {
  const { runId } = useParams();
  const navigate = useNavigate();
  const base = basePath ?? `/playbooks/${encodeURIComponent(playbookId)}`;
  const list = `${base}/runs`;
  /** A job shows its runs at once. */
  const alike = basePath ?? `${base}?tab=runs`;
  const close = () => void ([list, alike].includes(placeBefore() ?? '') ? navigate(-1) : navigate(list));
  return runId ? (
    <PlaybookRunMonitor key={runId} runId={runId} aside={aside} onClose={close} />
  ) : (
    <RunsTable key={playbookId} playbookId={playbookId} basePath={base} {...table} />
  );
}
