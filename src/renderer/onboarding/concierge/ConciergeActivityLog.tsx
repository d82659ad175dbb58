/*
 * Shows the concierge's progress events as a running log, the newest at the bottom. The caller
 * owns the list; this code only cuts it to the latest lines and picks an icon and wording for each
 * kind of event.
 */
import { Check, Inbox, ListChecks, Sparkles, X, type LucideIcon } from 'lucide-react';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { ConciergeProgress } from '#shared/onboarding/index.ts';

const SHOWN_EVENTS = 12;
const PHASE_ICONS: Record<string, LucideIcon> = { inbox: Inbox, checking: ListChecks };

/**
 * Events are numbered before the cut, so a line keeps its key as older ones drop out. Of 15
 * events, those at 3 to 14 are shown, and only 14 is not over.
 */
export function ConciergeActivityLog({ events }: { events: ConciergeProgress[] }) {
  return (
    <div role="log" className="grid min-h-28 grid-cols-1 content-start gap-2 rounded-2 bg-well p-4 text-ui">
      {events.length === 0 && <p className="text-ink-2">Waking up the concierge…</p>}
      {[...events.entries()].slice(-SHOWN_EVENTS).map(([at, event]) => (
        <p key={at} className="flex items-center gap-2 whitespace-nowrap [&>svg]:shrink-0">
          <ActivityLine event={event} isOver={at < events.length - 1} />
        </p>
      ))}
    </div>
  );
}

/**
 * isOver means that a later event has come, not that this address was read. It merely stops the
 * spinner; the outcome gets a line of its own.
 */
function ActivityLine({ event, isOver }: { event: ConciergeProgress; isOver: boolean }) {
  if (event.type === 'phase') {
    const Icon = PHASE_ICONS[event.phase] ?? Sparkles;
    return (
      <>
        <Icon className="text-accent-ink" />
        {event.message}
      </>
    );
  }
  const address = (
    <code className="truncate font-mono text-small">
      {event.url.replace(/^https?:\/\/(www\.)?|\/$/g, '')}
    </code>
  );
  if (event.type === 'fetching')
    return (
      <>
        <Spinner className={isOver ? 'animate-none text-ink-3' : ''} />
        Reading {address}
      </>
    );
  const { ok, chars, error } = event;
  // 12,400 characters read as "12k chars". A success without a count shows no detail.
  const detail = ok ? chars !== undefined && `${Math.round(chars / 1000)}k chars` : error;
  return (
    <>
      {ok ? <Check className="text-done-ink" /> : <X className="text-failed-ink" />}
      {ok ? 'Read' : "Couldn't read"} {address}
      {detail && <span className="flex-1 truncate text-ink-2">· {detail}</span>}
    </>
  );
}
