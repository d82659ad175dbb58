/*
 * Puts a calendar button on Home whose badge tells what is on now or next, and whose popover lists
 * the rest of today and tomorrow. The query sits in the outer component, so the badge has data
 * while the popover is closed and both draw from the same reading. The current minute is applied
 * to that data when drawing, so past appointments drop out without asking the calendars again.
 */
import { Calendar } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import type { HomeAgenda } from '#shared/home/index.ts';
import { agendaGlance, restOfToday } from './agenda.ts';
import { AgendaRow } from './AgendaRow.tsx';
import { GlanceButton, PanelHeader } from './listPieces.tsx';

// It brings the forms of all connections.
const CalendarConnectNudge = lazy(async () => ({
  default: (await import('./CalendarConnectNudge.tsx')).CalendarConnectNudge,
}));

/** Each reading asks the calendars themselves. */
const REFRESH_MS = 5 * 60_000;

/** Today's appointments at a glance. */
export function CalendarGlance() {
  const workspaceId = useActiveProjectId();
  // With both times equal, an answer counts as fresh until the next timed reading, so mounting
  // again within five minutes does not ask once more.
  const { data, error, refetch } = api.home.todayAgenda.useQuery(
    { workspaceId },
    { staleTime: REFRESH_MS, refetchInterval: REFRESH_MS },
  );
  const [isOpen, setOpen] = useState(false);
  // The panel goes by data first and error second. When a later reading fails, the agenda already
  // held stays on screen; the error shows only if nothing was ever read.
  return (
    <Popover
      label="Calendar"
      align="end"
      open={isOpen}
      onOpenChange={setOpen}
      // A form that opens from it takes its place.
      className="w-96 p-4 has-data-in-form:invisible"
      trigger={
        <GlanceButton icon={Calendar}>
          Calendar
          {data && <CalendarBadge data={data} />}
        </GlanceButton>
      }
    >
      {data?.connected && <Agenda agenda={data} />}
      {data?.connected === false && (
        <Suspense fallback={<LoadingRows />}>
          <CalendarConnectNudge />
        </Suspense>
      )}
      {!data &&
        (error ? (
          <ErrorState
            title="Your calendar could not be read"
            text="Nothing in it was changed. Try again in a moment."
            onRetry={() => void refetch()}
            className="py-4"
          />
        ) : (
          <LoadingRows />
        ))}
    </Popover>
  );
}

function CalendarBadge({ data }: { data: HomeAgenda }) {
  // Null when nothing is on and no timed appointment is left today. The checks below compare with
  // true and false apart, so null draws neither label.
  const glance = agendaGlance(data, useMinute());
  return (
    <>
      {glance?.happeningNow && <Pill tone="running">{glance.label}</Pill>}
      {glance?.happeningNow === false && <b className="font-medium text-ink">{glance.label}</b>}
      {data.missing && <Pill tone="needs">Incomplete</Pill>}
    </>
  );
}

function Agenda({ agenda }: { agenda: HomeAgenda }) {
  const now = useMinute();
  // One key for both lists, so opening an appointment of tomorrow closes the one open under today.
  const [openId, setOpenId] = useState<string>();
  const today = restOfToday(agenda, now);
  const listOf = (events: HomeAgenda['today']) => (
    <ul>
      {events.map((event) => {
        // Event ids are told apart by their connection, so the same id from two calendars gives
        // two rows that open separately.
        const key = `${event.connectionId}:${event.id}`;
        return (
          <AgendaRow
            key={key}
            event={event}
            now={now}
            isOpen={key === openId}
            onToggle={() => setOpenId(key === openId ? undefined : key)}
          />
        );
      })}
    </ul>
  );
  // The empty text waits until every calendar could be read, as a missing one may hold
  // appointments. If today had three and the last ended at 4 PM, it says "Nothing more today." at
  // 5 PM; with none at all it says "No appointments today."
  return (
    <>
      <PanelHeader title="Today" summary={agenda.accountLabel} />
      {agenda.missing && (
        <p role="note" className="mb-2 rounded-2 bg-needs-tint p-3 text-ui text-needs-ink">
          {agenda.missing.join(' and ')} can’t be read now, so appointments are missing here.{' '}
          <Link to="/settings?section=connections" className="underline">
            Check the connection
          </Link>
        </p>
      )}
      {today.length > 0 && listOf(today)}
      {today.length === 0 && !agenda.missing && (
        <p className="text-ui text-ink-2">
          {agenda.today.length > 0 ? 'Nothing more today.' : 'No appointments today.'}
        </p>
      )}
      {agenda.tomorrow.length > 0 && (
        <>
          <h2 className="mt-4 mb-1.5 text-title">Tomorrow</h2>
          {listOf(agenda.tomorrow)}
        </>
      )}
    </>
  );
}
