import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';

const TONES = {
  plain: ['border-line bg-well', 'text-ink-2'],
  needs: ['border-transparent bg-needs-tint', 'text-needs-ink'],
  failed: ['border-transparent bg-failed-tint', 'text-failed-ink'],
};

interface StopCardProps {
  icon: LucideIcon;
  title: string;
  tone?: keyof typeof TONES;
  corner?: ReactNode;
  children: ReactNode;
}

/** The work on a draft has stopped to ask the owner. */
export function StopCard({ icon: Icon, title, tone = 'plain', corner, children }: StopCardProps) {
  const [ground, ink] = TONES[tone];
  return (
    <section
      aria-label={title}
      className={cn('grid grid-cols-1 gap-2 rounded-3 border p-3 wrap-anywhere', ground)}
    >
      <div className="flex items-start gap-2">
        <Icon className={cn('mt-0.5', ink)} />
        <h2 className="mr-auto font-semibold">{title}</h2>
        {corner}
      </div>
      {children}
    </section>
  );
}

export const CardActions = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap gap-1.5">{children}</div>
);
