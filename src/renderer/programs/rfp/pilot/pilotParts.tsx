/** What the sections of the pilot's screen share. */
import type { inferRouterOutputs } from '@trpc/server';
import { useState, type ReactNode } from 'react';
import type { AppRouter } from '#main/router/index.ts';
import type { ProcedureClient } from '#renderer/shell/procedures/index.ts';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import { countOf } from '#shared/countOf.ts';

/**
 * Inferred from the router, so a change to what the procedure returns shows up as a type error in
 * these screens.
 */
export type PilotStatus = inferRouterOutputs<AppRouter>['rfp']['emailPilotStatus'];
export type Pilot = NonNullable<PilotStatus['pilot']>;

export interface PilotActions {
  workspaceId: string;
  busy: boolean;
  /** One at a time. It tells the owner of a failure, and answers whether the action succeeded. */
  run: (action: (rfp: ProcedureClient['rfp']) => Promise<unknown>, done?: string) => Promise<boolean>;
}

/**
 * Asks again every ten seconds, and at once when a component using it mounts, since the data
 * counts as stale from the start.
 */
export const PILOT_POLL = { staleTime: 0, refetchInterval: 10_000 } as const;

/**
 * Any colleague who is not active counts as waiting. One active and one invited give "1 colleague
 * · 1 waiting to confirm" after the recipient's address; a count of zero becomes false and is
 * filtered out.
 */
export function peopleSummary({ recipient, colleagues }: Pilot['people']): string {
  const active = colleagues.filter(({ state }) => state === 'active').length;
  const invited = colleagues.length - active;
  return [
    recipient.address,
    active > 0 && countOf(active, 'colleague'),
    invited > 0 && `${invited} waiting to confirm`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * Has three answers. Undefined means no record or no access to storage and lets the default apply,
 * while a stored "0" is a real false and keeps a section closed that opens by default.
 */
function wasOpen(key: string): boolean | undefined {
  try {
    const stored = localStorage.getItem(key);
    return stored === null ? undefined : stored === '1';
  } catch {
    return undefined;
  }
}

interface SectionProps {
  id: string;
  title: string;
  summary?: string;
  defaultOpen?: boolean;
  children: ReactNode;
}

/**
 * The children are mounted only while the section is open. Closing it therefore discards their
 * local state, such as text typed into a form but not saved.
 */
export function Section({ id, title, summary, defaultOpen = false, children }: SectionProps) {
  const key = `rfp-email-pilot:section:${id}`;
  const [isOpen, setOpen] = useState(() => wasOpen(key) ?? defaultOpen);
  function toggle() {
    setOpen(!isOpen);
    try {
      // isOpen is still the value from before the click here, so an open section being closed
      // stores "0".
      localStorage.setItem(key, isOpen ? '0' : '1');
    } catch {
      // It is then at its default the next time.
    }
  }
  return (
    <section aria-label={title} className="border-t border-line">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={toggle}
        className="flex h-10 w-full items-center gap-2 rounded-2 text-left"
      >
        <Chevron open={isOpen} />
        <span className="shrink-0 text-body font-semibold">{title}</span>
        <span className="ml-auto truncate text-ink-3">{summary}</span>
      </button>
      {isOpen && <div className="space-y-3 pb-4">{children}</div>}
    </section>
  );
}
