/** Whether a ready-made room has the accounts and keys that it needs, and the way to each. */
import type { inferRouterOutputs } from '@trpc/server';
import { Check, Clock, RefreshCw, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { toastError } from '#renderer/ui/toastError.ts';

type PackReadiness = inferRouterOutputs<AppRouter>['solutionPacks']['readiness'];
type Standing = Pick<PackReadiness, 'status' | 'blockingUnsatisfied'> | null | undefined;

function readinessBadge(readiness: Standing): { label: string; needsSetup: boolean } {
  if (readiness?.status === 'needs_setup') {
    return { label: `${readiness.blockingUnsatisfied} to finish setup`, needsSetup: true };
  }
  if (readiness?.status === 'degraded') return { label: 'Partial setup', needsSetup: true };
  return { label: 'Installed', needsSetup: false };
}

export function ReadinessBadge({ readiness }: { readiness: Standing }) {
  const { label, needsSetup } = readinessBadge(readiness);
  return needsSetup ? (
    <Pill tone="needs" title="This solution needs setup before it can run reliably">
      <TriangleAlert />
      {label}
    </Pill>
  ) : (
    <Pill tone="done">
      <Check />
      {label}
    </Pill>
  );
}

const STATES = {
  satisfied: { Icon: Check, color: 'text-done-ink', name: 'Set up' },
  error: { Icon: TriangleAlert, color: 'text-failed-ink', name: 'Not working' },
  unverified: { Icon: Clock, color: 'text-ink-2', name: 'Not checked' },
  missing: { Icon: TriangleAlert, color: 'text-needs-ink', name: 'Missing' },
};

function ItemStateIcon({ state }: Pick<PackReadiness['items'][number], 'state'>) {
  const { Icon, color, name } = STATES[state];
  return <Icon role="img" aria-label={name} className={`shrink-0 ${color}`} />;
}

interface FinishSetupPanelProps {
  packId: string;
  workspaceId: string;
  readiness: PackReadiness;
}

export function FinishSetupPanel({ packId, workspaceId, readiness }: FinishSetupPanelProps) {
  const { solutionPacks } = api.useUtils();
  const [verifying, setVerifying] = useState<string | null>(null);
  const verify = api.solutionPacks.verifyRequirement.useMutation({
    onError: toastError,
    onSettled(_item, _error, { requirementId }) {
      setVerifying((current) => (current === requirementId ? null : current));
      void solutionPacks.readiness.invalidate({ packId, workspaceId });
      void solutionPacks.list.invalidate();
    },
  });
  const { status, blockingUnsatisfied: blocking, items } = readiness;
  if (status === 'ready') {
    return (
      <p className="flex items-center gap-2 rounded-2 bg-done-tint px-3 py-2 text-done-ink">
        <Check />
        Ready to run — all requirements are set up.
      </p>
    );
  }
  return (
    <section aria-label="Finish setup" className="grid gap-2 rounded-2 bg-needs-tint px-3 py-2.5">
      <p className="text-needs-ink">
        <b className="mr-1 font-semibold">Finish setup</b>{' '}
        {blocking > 0
          ? `${blocking} ${blocking > 1 ? 'steps' : 'step'} before it can run`
          : 'optional — some sources may be unavailable'}
      </p>
      <ul className="grid gap-2">
        {items.map(({ id, label, detail, state, probe, fix }) => (
          <li key={id} className="flex items-center gap-2">
            <ItemStateIcon state={state} />
            <div className="min-w-0 flex-1">
              <p className="font-medium">{label}</p>
              {detail && <p className="text-small wrap-anywhere text-ink-2">{detail}</p>}
            </div>
            {state !== 'satisfied' && (
              <Link to={`/settings?section=${fix.view}`} className={buttonStyles({ size: 'sm' })}>
                Fix
              </Link>
            )}
            {probe !== 'none' && (
              <Button
                size="sm"
                pending={verifying === id}
                onClick={() => {
                  setVerifying(id);
                  verify.mutate({ packId, workspaceId, requirementId: id });
                }}
              >
                {verifying !== id && <RefreshCw />}
                Verify
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
