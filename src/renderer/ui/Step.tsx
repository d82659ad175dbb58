import { ArrowLeft, CircleAlert } from 'lucide-react';
import { useEffect, useRef, type ReactNode } from 'react';
import { Button } from './Button.tsx';
import { cn } from './cn.ts';
import { Sheet } from './Sheet.tsx';

/** How far the owner has come, at the end of a row. `stage` counts from 1. */
export function StepProgress({ stage, stages }: { stage: number; stages: number }) {
  return (
    <>
      <span className="ml-auto text-small text-ink-2">
        Step {stage} of {stages}
      </span>
      <span aria-hidden className="flex gap-1">
        {Array.from({ length: stages }, (_, at) => (
          <i key={at} className={cn('h-1 w-6 rounded-full', at < stage ? 'bg-accent-ink' : 'bg-line-2')} />
        ))}
      </span>
    </>
  );
}

interface StepProps {
  eyebrow?: string;
  title: ReactNode;
  text?: ReactNode;
  error?: string | null | undefined;
  onBack?: (() => void) | undefined;
  actions?: ReactNode;
  children?: ReactNode;
}

/** One question on one sheet. Its buttons stay in view while the rest scrolls. */
export function Step({ eyebrow, title, text, error, onBack, actions, children }: StepProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  // The button that led here is gone, and a screen reader has to hear the new question.
  useEffect(() => {
    if (document.activeElement === document.body) heading.current?.focus();
  }, []);
  return (
    <Sheet className="flex min-h-0 flex-col">
      <div className="overflow-y-auto px-8 pt-7 pb-6">
        {eyebrow && <p className="kind mb-1.5">{eyebrow}</p>}
        <h1 ref={heading} tabIndex={-1} className="text-page outline-none!">
          {title}
        </h1>
        {text && <p className="mt-1.5 text-pretty text-ink-2">{text}</p>}
        {error && (
          <p
            role="alert"
            className="mt-4 flex gap-2 rounded-2 bg-failed-tint p-3 text-ui wrap-anywhere text-failed-ink"
          >
            <CircleAlert className="mt-px shrink-0" />
            {error}
          </p>
        )}
        {children && <div className="mt-5 grid grid-cols-1 gap-4">{children}</div>}
      </div>
      {actions && (
        <footer className="flex h-16 shrink-0 items-center justify-end gap-2 border-t border-line pr-8 pl-5">
          {onBack && (
            <Button variant="quiet" className="mr-auto" onClick={onBack}>
              <ArrowLeft />
              Back
            </Button>
          )}
          {actions}
        </footer>
      )}
    </Sheet>
  );
}

export const ROWS = 'divide-y divide-line border-y border-line';

/** The look of something that is chosen by pressing it. */
export const choiceStyles = (isChosen = false): string =>
  cn(
    'rounded-2 border text-left text-ui transition-colors duration-(--quick)',
    isChosen ? 'border-accent-ink bg-accent-tint' : 'border-line-2 live:hover:bg-hover',
  );
