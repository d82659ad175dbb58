import type { ReactNode } from 'react';
import { cn } from './cn.ts';
import { ExactText } from './ExactText.tsx';

interface LetterProps {
  /** Exactly as they go out: spaces and line breaks show. */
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
      'max-h-88 overflow-auto rounded-2 border border-line bg-raised px-5 py-3.5 font-serif text-letter wrap-anywhere whitespace-pre-wrap',
      className,
    )}
  >
    {typeof children === 'string' ? <ExactText>{children}</ExactText> : children}
  </div>
);
