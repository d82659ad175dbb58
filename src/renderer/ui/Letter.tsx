import type { ReactNode } from 'react';
import { cn } from './cn.ts';

interface LetterProps {
  /** Exactly as they go out: every space and line break shows. */
  children: ReactNode;
  /** Read out before the words. */
  label?: string;
  className?: string;
}

/** Words that leave the business under the owner's name. Nothing that Tavrin says looks like them. */
export const Letter = ({ children, label, className }: LetterProps) => (
  <div
    {...(label ? { role: 'group', 'aria-label': label } : {})}
    // Scrolled by keyboard as well.
    tabIndex={0}
    className={cn(
      'max-h-88 overflow-auto rounded-2 bg-raised px-5 py-3.5 font-serif text-letter wrap-anywhere whitespace-pre-wrap shadow-1',
      className,
    )}
  >
    {children}
  </div>
);
