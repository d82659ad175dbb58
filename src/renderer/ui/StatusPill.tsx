import { cn } from './cn.ts';
import { Pill } from './Pill.tsx';

const VARIANT_CN = {
  success: { tone: 'done', dot: 'bg-done-ink' },
  destructive: { tone: 'failed', dot: 'bg-failed-ink' },
  running: { tone: 'running', dot: 'bg-running-ink motion-safe:animate-pulse' },
  warning: { tone: 'needs', dot: 'bg-needs-ink' },
  neutral: { tone: 'neutral', dot: 'bg-ink-3' },
  info: { tone: 'running', dot: 'bg-running-ink' },
} as const;

export type StatusVariant = keyof typeof VARIANT_CN;

interface StatusPillProps {
  variant: StatusVariant;
  label: string;
  className?: string;
}

/** A status in a word. Only the dot of running work moves. */
export function StatusPill({ variant, label, className }: StatusPillProps) {
  const { tone, dot } = VARIANT_CN[variant];
  return (
    <Pill tone={tone} role="img" aria-label={label} className={cn('gap-1.5', className)}>
      <span aria-hidden className={cn('size-1.5 rounded-full', dot)} />
      {label}
    </Pill>
  );
}
