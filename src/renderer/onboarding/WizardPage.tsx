import type { ReactNode } from 'react';
import mark from '#renderer/ui/mark.svg';
import { StepProgress } from '#renderer/ui/Step.tsx';

interface WizardPageProps {
  /** Counted from 1. */
  stage: number;
  stages: number;
  /** Leaves the whole set-up. */
  wayOut?: ReactNode;
  children: ReactNode;
}

/** The window without its rail: the mark, how far the owner has come, and one step. */
export function WizardPage({ stage, stages, wayOut, children }: WizardPageProps) {
  return (
    <main className="mx-auto flex h-full w-144 max-w-full flex-col pt-[clamp(16px,calc(50vh-320px),128px)] pb-3">
      <div className="mb-4 flex items-center gap-2">
        <img src={mark} alt="" className="size-6" />
        <span className="font-medium">Tavrin</span>
        <StepProgress stage={stage} stages={stages} />
      </div>
      {children}
      <div className="mt-2 flex h-7 shrink-0 justify-center">{wayOut}</div>
    </main>
  );
}
