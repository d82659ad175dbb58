import { cn } from './cn.ts';

/**
 * go: approves or sends, something happens outside Tavrin. accent: the one next step inside it.
 * outline: the alternatives. quiet: the way out. danger: destroys.
 */
export type ButtonVariant = 'go' | 'accent' | 'outline' | 'quiet' | 'danger';
export type ButtonSize = 'md' | 'sm';

// A filled button that can't be used loses its colour: a pale one would still look like the next step.
const filled =
  'not-live:border-line-2 not-live:bg-sheet not-live:text-ink ' +
  'border-(color:--fill) bg-(color:--fill) live:hover:bg-[color-mix(in_oklab,var(--fill),black_14%)] live:active:bg-[color-mix(in_oklab,var(--fill),black_24%)]';

const variants: Record<ButtonVariant, string> = {
  go: `${filled} [--fill:var(--done)] text-done-on`,
  accent: `${filled} [--fill:var(--accent)] text-accent-on`,
  danger: `${filled} [--fill:var(--failed)] text-failed-on`,
  outline: 'border-line-2 bg-sheet live:hover:bg-hover live:active:bg-selected',
  quiet: 'border-transparent text-ink-2 live:hover:bg-hover live:hover:text-ink live:active:bg-selected',
};

const sizes: Record<ButtonSize, string> = { md: 'h-8 px-3', sm: 'h-7 px-2.5 [&_.lucide]:size-3.5' };

/** The look of a button, for links that should have it too. */
export function buttonStyles({
  variant = 'outline',
  size = 'md',
}: { variant?: ButtonVariant; size?: ButtonSize } = {}): string {
  return cn(
    'inline-flex shrink-0 items-center justify-center gap-1.5 rounded-2 border text-ui leading-none font-medium',
    'whitespace-nowrap transition-colors duration-(--quick) disabled:opacity-50 aria-disabled:opacity-50',
    variants[variant],
    sizes[size],
  );
}
