/*
 * Draws the Privacy page: a switch for usage analytics and a button that opens the privacy policy.
 * The switch follows the stored consent, which is read again after each successful save, while the
 * time of the last sync comes from a query of its own and only adds a line to the row.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { PageHeading } from '#renderer/ui/Page.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { SettingRow } from '#renderer/ui/SettingRow.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { toastError } from '#renderer/ui/toastError.ts';

export function PrivacySection() {
  const { data, refetch } = api.analytics.getConsent.useQuery();
  // A stale time of 0 counts a cached answer as old at once. While no sync time is known, the line
  // is left out.
  const lastSync = api.analytics.getSyncStatus.useQuery(undefined, { staleTime: 0 }).data?.lastSync;
  // Only 'opted_in' shows as on, so a consent not yet given reads as off. Switching off stores
  // 'opted_out'. The switch stays disabled until the new value has been read back.
  const save = api.analytics.setConsent.useMutation({ onSuccess: () => refetch() });
  const openTerms = api.auth.openTerms.useMutation({ onError: toastError });
  return (
    <>
      <PageHeading title="Privacy" subtitle="What leaves this computer, and where it goes." />
      <Sheet>
        <SettingRow
          id="analytics"
          label="Usage analytics"
          description="Share which features are used and which errors occur, to help improve Tavrin."
          scope={lastSync ? `Last sent ${formatTimeAgo(lastSync)}.` : undefined}
        >
          <Switch
            id="analytics"
            label=""
            labelHidden
            checked={data?.consent === 'opted_in'}
            disabled={!data || save.isPending}
            onCheckedChange={(on) => save.mutate({ consent: on ? 'opted_in' : 'opted_out' })}
          />
          <SettingFeedback mutation={save} />
        </SettingRow>
        <SettingRow
          id="data-handling"
          label="Model requests and provider retention"
          description="What an agent reads and writes is sent to the provider of its model. With your own key, your agreement with that provider says how long it is kept."
        >
          <Button size="sm" onClick={() => openTerms.mutate({ page: 'privacy' })}>
            Read the privacy policy
          </Button>
        </SettingRow>
      </Sheet>
    </>
  );
}
