/*
 * Small pieces that the agent screens share: the address of an agent, a styled link, notices for
 * loading and for failure, and the status pill.
 */
import type { ComponentProps } from 'react';
import { Link } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';

/**
 * The id is encoded so that it stays one path segment: "a/b" gives "/agents/a%2Fb". Callers append
 * their own query string.
 */
export const agentPath = (id: string): string => `/agents/${encodeURIComponent(id)}`;

/**
 * The caller's classes are taken out of the other props and joined to the default ones; left among
 * the spread props, they would be overridden.
 */
export const TextLink = ({ className, ...rest }: ComponentProps<typeof Link>) => (
  <Link
    {...rest}
    className={cn(
      'text-accent-ink underline decoration-line-2 underline-offset-3 hover:decoration-current',
      className,
    )}
  />
);

/**
 * Takes a single string, so text with a value in it has to come as a template literal.
 */
export const Loading = ({ children }: { children: string }) => (
  <p role="status" className="px-4 py-3 text-ui text-ink-2">
    {children}
  </p>
);

/** Stands in the place of what could not be read; everything around it goes on working. */
export const ProfileUnavailable = ({ label, retry }: { label: string; retry: () => unknown }) => (
  <div role="alert" className="flex items-center gap-3 px-4 py-3 text-ui">
    {label} unavailable.
    <Button size="sm" onClick={() => void retry()}>
      Retry
    </Button>
  </div>
);

export const AgentStatus = ({ status }: { status: 'active' | 'inactive' }) =>
  status === 'active' ? (
    <StatusPill variant="success" label="Active" />
  ) : (
    <StatusPill variant="neutral" label="Inactive" />
  );
