/*
 * Draws one piece of advice, either as a card or as a slim footer line, from the tip and the
 * `dismiss` callback that the parent passes in. It keeps no state: without a tip it renders
 * nothing, and after a dismissal it changes only once the parent hands over something else. Both
 * variants send the owner to the tip's `href` through the router.
 */
import { Lightbulb, X } from 'lucide-react';
import { useNavigate } from 'react-router';
import { Button } from '#renderer/ui/Button.tsx';
import type { EducationAdvice } from './useEducationAdvice.ts';

interface AdviceLineViewProps {
  /** A card of its own, or one line at the foot of the window. */
  variant: 'card' | 'footer';
  advice: Pick<EducationAdvice, 'tip' | 'dismiss'>;
}

export function AdviceLineView({ variant, advice: { tip, dismiss } }: AdviceLineViewProps) {
  const navigate = useNavigate();
  // Stands after `useNavigate`, because React needs the same hooks to run on each render, with or
  // without a tip.
  if (!tip) return null;
  const { headline, body, actionLabel, href } = tip;
  const open = () => void navigate(href);
  // The footer shows only the headline, so the body goes into the hover title as `headline: body`.
  // Its dismiss button is merely transparent until hover or focus, which keeps it within reach of
  // the keyboard.
  if (variant === 'footer') {
    return (
      <div className="group flex min-w-0 items-center gap-1.5 text-small text-ink-3">
        <button
          type="button"
          title={body ? `${headline}: ${body}` : headline}
          onClick={open}
          className="flex min-w-0 items-center gap-1.5 rounded-1 hover:text-ink"
        >
          <Lightbulb className="size-3.5!" />
          <span className="truncate">{headline}</span>
        </button>
        <button
          type="button"
          aria-label="Dismiss tip"
          onClick={dismiss}
          className="rounded-1 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 hover:text-ink"
        >
          <X className="size-3.5!" />
        </button>
      </div>
    );
  }
  return (
    <section className="relative rounded-3 border border-line bg-well p-4 pr-12 text-ui">
      <h3 className="text-title">{headline}</h3>
      <p className="mt-0.5 text-ink-2">{body}</p>
      <Button size="sm" onClick={open} className="mt-2.5">
        {actionLabel}
      </Button>
      <Button
        variant="quiet"
        size="sm"
        aria-label="Dismiss advice"
        onClick={dismiss}
        className="absolute top-2.5 right-2.5 w-7 px-0"
      >
        <X />
      </Button>
    </section>
  );
}
