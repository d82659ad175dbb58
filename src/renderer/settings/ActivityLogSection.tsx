/*
 * Lets the owner export the activity log for a chosen period and set how long its events are kept.
 * Both settings work on the active project. An export sends a span of time, and the manifest that
 * comes back decides whether success or a warning is announced; the status is then read again. A
 * new retention period is saved as soon as it is chosen.
 */
import type { inferRouterOutputs } from '@trpc/server';
import { useState } from 'react';
import { toast } from 'sonner';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { PageHeading } from '#renderer/ui/Page.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { countOf } from '#shared/countOf.ts';

/**
 * Taken from the router, so a change to what the export returns shows up here as a type error.
 */
type ExportOutcome = inferRouterOutputs<AppRouter>['audit']['exportBundleInteractive'];

const DAY_MS = 86_400_000;

const PERIODS = [
  { value: '7', label: 'Last 7 days' },
  { value: '30', label: 'Last 30 days' },
  { value: '90', label: 'Last 90 days' },
  { value: '365', label: 'Last 12 months' },
  { value: 'all', label: 'Everything' },
] as const;

const RETENTION_DAYS = [90, 180, 365, 730, 1825, 3650];

export function ActivityLogSection() {
  return (
    <>
      <PageHeading
        title="Activity Log"
        subtitle="A record of what you and your agents did, kept so that any later change to it shows."
      />
      <Sheet>
        <ExportSetting />
        <RetentionSetting />
      </Sheet>
    </>
  );
}

function announce(outcome: ExportOutcome): void {
  // A cancelled export is not an error and says nothing. This check has to come before the
  // manifest is read.
  if (outcome.cancelled) return;
  const { completeness, counts, chain, unrecordedComplianceActions } = outcome.manifest;
  const exported = `Exported ${countOf(counts.auditEvents, 'event')}`;
  if (completeness === 'complete') {
    toast.success(exported, { description: 'Integrity verified. Revealed in your file manager.' });
    return;
  }
  // A failed integrity check is named before missing actions, since with a broken chain their
  // number would say little.
  toast.warning(`${exported}, with gaps`, {
    description: chain.ok
      ? `${unrecordedComplianceActions} compliance action(s) were not recorded. See manifest.json.`
      : 'Integrity check FAILED — see manifest.json.',
  });
}

function ExportSetting() {
  const workspaceId = useActiveProjectId();
  const [period, setPeriod] = useState<(typeof PERIODS)[number]['value']>('30');
  const { data: status, refetch } = api.audit.status.useQuery({ workspaceId }, { staleTime: 0 });
  const save = api.audit.exportBundleInteractive.useMutation({
    onSuccess: announce,
    onError: toastError,
    // Runs after a success, a cancelled export and a failure alike, so the count shown is fresh in
    // each case.
    onSettled: () => void refetch(),
  });
  function start(): void {
    const now = Date.now();
    // For 7 days the start lies 604,800,000 ms before now. Everything starts at the earliest
    // event, or at 1970 if that is not known, because the button can be pressed while the status
    // is still loading. Both ends use the same now, so the span is exact.
    const from = period === 'all' ? (status?.earliest ?? 0) : now - Number(period) * DAY_MS;
    save.mutate({ workspaceId, from: new Date(from).toISOString(), to: new Date(now).toISOString() });
  }
  const since =
    status?.earliest && new Date(status.earliest).toLocaleDateString(undefined, { dateStyle: 'medium' });
  // Stays undefined until the status has arrived, so that an unread log is not described as an
  // empty one.
  const recorded =
    status && (since ? `${countOf(status.eventCount, 'event')} since ${since}.` : 'Nothing is recorded yet.');
  return (
    <SettingRow
      id="activity-export"
      label="Export activity"
      description="Saves the events of a period as a folder that an auditor can check."
      scope={
        status?.available === false
          ? 'The activity log could not be opened. Restart Tavrin to try again.'
          : recorded
      }
    >
      <Button size="sm" disabled={status?.available === false} pending={save.isPending} onClick={start}>
        Export
      </Button>
      <Select
        id="activity-export"
        size="sm"
        className="w-36"
        options={PERIODS}
        value={period}
        onValueChange={setPeriod}
      />
    </SettingRow>
  );
}

function RetentionSetting() {
  const workspaceId = useActiveProjectId();
  const { data, refetch } = api.audit.getRetention.useQuery({ workspaceId });
  // The select shows the stored value, so the new choice appears once this has been read again.
  // Returning the promise keeps the save pending until then.
  const save = api.audit.setRetention.useMutation({ onSuccess: () => refetch() });
  // A stored period that is not among the choices is added, or the select could not show it; the
  // set drops it if it is. With 400 stored, it lands between 365 and 730 as a number of days,
  // while 730 is written as 2 years. The comparison is needed because a plain sort would order the
  // numbers as text.
  const options = [...new Set([...RETENTION_DAYS, ...(data ? [data.days] : [])])]
    .toSorted((a, b) => a - b)
    .map((days) => ({
      value: String(days),
      label: days % 365 === 0 ? countOf(days / 365, 'year') : countOf(days, 'day'),
    }));
  return (
    <SettingRow
      id="retention"
      label="Run history retention"
      description="Older events are deleted from the activity log for good. The runs themselves stay."
    >
      <Select
        id="retention"
        size="sm"
        className="w-36"
        options={options}
        disabled={!data}
        value={data ? String(data.days) : null}
        onValueChange={(days) => save.mutate({ workspaceId, days: Number(days) })}
      />
      <SettingFeedback mutation={save} />
    </SettingRow>
  );
}
