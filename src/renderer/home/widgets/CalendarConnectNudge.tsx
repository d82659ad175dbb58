/*
 * Offers two calendar services and refreshes the agenda once one is connected. The connection hook
 * supplies both the dialog and the id being connected, which puts one button in its pending state
 * and disables the other.
 */
import { useConnectEntry } from '#renderer/connections/setup/useConnectEntry.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';

const CALENDARS = [
  { integrationId: 'google-workspace', label: 'Google Calendar', variant: 'accent' },
  { integrationId: 'microsoft-365', label: 'Microsoft 365', variant: 'outline' },
] as const;

/** Invites the owner to connect a calendar. */
export function CalendarConnectNudge() {
  const { home } = api.useUtils();
  const { connecting, connect, dialog } = useConnectEntry();
  const add = async (integrationId: string, label: string) => {
    // A falsy result leaves the agenda alone. After a success it is read again at once, so the
    // parent can replace this invitation without waiting for its next timed reading.
    if (await connect(integrationId, label, { notice: `${label} connected` }))
      await home.todayAgenda.invalidate();
  };
  // The attribute is present only while a dialog exists; undefined removes it. The popover around
  // this section turns invisible by it.
  return (
    <section aria-label="Connect your calendar" data-in-form={dialog ? true : undefined} className="text-ui">
      <h2 className="text-title">See today's meetings on Home</h2>
      <p className="mt-0.5 text-ink-2">
        Connect your calendar to show a read-only agenda here — prep, add to-dos, and open meetings without
        leaving Home.
      </p>
      <div className="mt-3 flex flex-wrap gap-2">
        {CALENDARS.map(({ integrationId, label, variant }) => (
          <Button
            key={integrationId}
            size="sm"
            variant={variant}
            pending={connecting === integrationId}
            disabled={connecting !== undefined && connecting !== integrationId}
            onClick={() => void add(integrationId, label)}
          >
            {connecting === integrationId ? 'Connecting…' : `Connect ${label}`}
          </Button>
        ))}
      </div>
      {dialog}
    </section>
  );
}
