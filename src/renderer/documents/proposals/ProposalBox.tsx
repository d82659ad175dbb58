import type { ReactNode } from 'react';
import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';

interface ProposalBoxProps {
  /** For a screen reader. */
  name: string;
  head: ReactNode;
  actions: ReactNode;
  children: ReactNode;
}

/** The look that tells a proposal from the text around it. */
export const ProposalBox = ({ name, head, actions, children }: ProposalBoxProps) => (
  <div
    role="group"
    aria-label={name}
    contentEditable={false}
    className="my-1 grid w-full min-w-0 grid-cols-1 gap-2 rounded-2 border border-l-3 border-line border-l-accent-ink bg-well px-4 py-3 font-sans text-ui wrap-anywhere whitespace-normal"
  >
    <div className="flex flex-wrap items-center gap-1.5 font-medium">
      {head}
      <span className="ml-auto text-micro tracking-wide text-ink-2 uppercase">Proposed</span>
    </div>
    {children}
    <div className="flex flex-wrap gap-2">{actions}</div>
  </div>
);

/** Leaves the selection in the text. */
export const ProposalButton = (props: ButtonProps) => (
  <Button size="sm" onMouseDown={(event) => event.preventDefault()} {...props} />
);
