import { Navigate, useNavigate, useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { RunCanvas } from './monitor/RunCanvas.tsx';

/** A link that names only the run. It leads on to the run's job; a run without one is shown here. */
export function LegacyRunRedirect() {
  const runId = useSearchParams()[0].get('runId') ?? '';
  const navigate = useNavigate();
  const { data: run, isError } = api.runs.getById.useQuery({ id: runId }, { enabled: runId !== '' });
  if (!runId || isError || run === null) return <Navigate to="/playbooks" replace />;
  if (!run) return <Spinner label="Loading run..." className="m-auto" />;
  if (run.playbookId) return <Navigate to={runNotificationUrl(run)} replace />;
  const close = () => void (history.length > 1 ? navigate(-1) : navigate('/operations'));
  return (
    <main className="flex min-h-0 flex-1 flex-col">
      <RunCanvas key={runId} runId={runId} fullWidth onClose={close} />
    </main>
  );
}
