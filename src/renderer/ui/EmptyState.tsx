import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from './cn.ts';

interface EmptyStateProps {
  icon?: LucideIcon;
  title: string;
  /** What will appear here, and what makes it appear. */
  text: ReactNode;
  action?: ReactNode;
  className?: string;
}

export function EmptyState({ icon: Icon, title, text, action, className }: EmptyStateProps) {
  return (
    <div className={cn('grid justify-items-center gap-1.25 px-5 py-10 text-center', className)}>
      {Icon && <Icon className="size-5 text-ink-3" />}
      <h3 className="text-title">{title}</h3>
      <p className="max-w-88 text-ui text-ink-2">{text}</p>
      {action && <div className="mt-2">{action}</div>}
    </div>
  );
}
