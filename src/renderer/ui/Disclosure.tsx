import { ChevronRight } from 'lucide-react';
import { useState, type ComponentProps, type ReactNode } from 'react';
import { cn } from './cn.ts';

interface DisclosureProps extends Omit<ComponentProps<'div'>, 'onToggle'> {
  label: ReactNode | ((open: boolean) => ReactNode);
  defaultOpen?: boolean;
  /** Given by an owner that decides itself whether it is open. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** Sets the content in behind a thin rule. */
  indent?: boolean;
  contentClassName?: string;
}

/** A line that shows more on request. */
export function Disclosure({
  label,
  defaultOpen = false,
  open: controlled,
  onOpenChange,
  indent = true,
  className,
  contentClassName,
  children,
  ...rest
}: DisclosureProps) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  const open = controlled ?? ownOpen;
  const toggle = () => {
    if (controlled === undefined) setOwnOpen(!open);
    onOpenChange?.(!open);
  };
  return (
    <div {...rest} data-state={open ? 'open' : 'closed'} className={className}>
      <button
        type="button"
        aria-expanded={open}
        onClick={toggle}
        className="-ml-1 flex min-h-6 max-w-full items-center gap-1.5 rounded-2 px-1 text-left text-ui text-ink-2 hover:text-ink"
      >
        <Chevron open={open} />
        {typeof label === 'function' ? label(open) : label}
      </button>
      {open && (
        <div className={cn(indent && 'mt-1 ml-1.5 border-l border-line pl-3.5', contentClassName)}>
          {children}
        </div>
      )}
    </div>
  );
}

/** Points to the right, and down once its section is open. */
export const Chevron = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronRight
    className={cn(
      'size-3.5! text-ink-3 transition-transform duration-(--quick)',
      open && 'rotate-90',
      className,
    )}
  />
);
