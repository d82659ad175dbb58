import { cn } from './cn.ts';

interface FlagProps {
  /** "Approval", "Question", or how many wait. */
  text: string | number;
  /** What is read out when the text is only a number. */
  label?: string;
  size?: 'md' | 'sm';
  className?: string;
}

/**
 * Work has stopped until the owner acts. Nothing else may look like it. It starts outside the edge
 * of its sheet, so whatever scrolls around it must be wider than the sheet.
 */
export function Flag({ text, label, size = 'md', className }: FlagProps) {
  return (
    <span
      title={label}
      className={cn(
        'inline-flex items-center rounded-l-1 bg-needs leading-none font-[650] whitespace-nowrap text-needs-on',
        'flag-out [clip-path:polygon(0_0,calc(100%-8px)_0,100%_50%,calc(100%-8px)_100%,0_100%)]',
        size === 'sm' ? 'h-4.5 pr-3 pl-2 text-micro' : 'h-5.5 pr-4 pl-2.5 text-small',
        className,
      )}
    >
      <span aria-hidden={label !== undefined}>{text}</span>
      {label && <span className="sr-only">{label}</span>}
    </span>
  );
}
