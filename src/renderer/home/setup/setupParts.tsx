/*
 * Shared pieces from which the set-up bodies are built. A body puts its chips in a labelled group,
 * keeps the choice in its own state and passes Save the callback and two flags; nothing here holds
 * state. Chips report their state through aria-pressed, so a group may allow one choice or
 * several.
 */
import type { ComponentProps, ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';

export interface SetupBodyProps {
  /**
   * Called once the step is settled, not when Save is pressed.
   */
  onResolved: () => void;
  /** The way past the question, which stands beside its answer. */
  exit: ReactNode;
}

/** One of the answers to choose from. */
export const Chip = ({ on, className, ...rest }: ComponentProps<'button'> & { on: boolean }) => (
  <button
    type="button"
    aria-pressed={on}
    {...rest}
    className={cn(
      'inline-flex min-h-7 items-center gap-1.5 rounded-full border px-3 py-0.5 text-left text-ui disabled:opacity-50',
      on ? 'border-accent-ink bg-accent-tint font-medium' : 'border-line-2 live:hover:bg-hover',
      className,
    )}
  />
);

interface ChoicesProps {
  label: string;
  /** It is read out alone where the card's title asks the same. */
  labelHidden?: boolean;
  children: ReactNode;
}

/**
 * A fieldset with a legend, so screen readers announce the question with its chips even when the
 * label is hidden.
 */
export const Choices = ({ label, labelHidden = false, children }: ChoicesProps) => (
  <fieldset className="min-w-0">
    <legend className={labelHidden ? 'sr-only' : 'mb-1.5 text-ui font-medium'}>{label}</legend>
    <div className="flex flex-wrap items-center gap-1.5">{children}</div>
  </fieldset>
);

interface SaveRowProps {
  label?: string;
  isSaving: boolean;
  /**
   * False while the answer is incomplete, which disables the button.
   */
  isReady: boolean;
  onSave: () => void;
  /**
   * Stays usable during a save, as neither flag reaches it.
   */
  exit: ReactNode;
}

export const SaveRow = ({ label = 'Save', isSaving, isReady, onSave, exit }: SaveRowProps) => (
  <div className="flex flex-wrap items-center gap-2">
    <Button size="sm" variant="accent" pending={isSaving} disabled={!isReady} onClick={onSave}>
      {label}
    </Button>
    {exit}
  </div>
);
