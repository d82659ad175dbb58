/*
 * Draws the document stages as a row of pills, with those before the current one ticked and the
 * current one highlighted.
 */
import { CircleCheck } from 'lucide-react';
import { DocumentLifecycleSchema } from '#shared/schemas/artifact.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';

/**
 * The order of the schema's options is the order of the stages. The wider type lets `indexOf` take
 * a string that is no stage.
 */
const LIFECYCLE_STEPS: readonly string[] = DocumentLifecycleSchema.options;

export function LifecycleProgressBar({ current }: { current: string | null | undefined }) {
  // With `reached` at 2, steps 0 and 1 are done and 2 is current. An unknown stage gives -1, so no
  // pill is marked.
  const reached = LIFECYCLE_STEPS.indexOf(current ?? '');
  return (
    <ol aria-label="Stages" className="flex flex-wrap items-center gap-1.5">
      {LIFECYCLE_STEPS.map((step, index) => (
        <li
          key={step}
          aria-current={index === reached ? 'step' : undefined}
          className="flex items-center gap-1.5"
        >
          {index > 0 && (
            <span aria-hidden className="text-small text-ink-3">
              →
            </span>
          )}
          <Pill
            className={cn(
              index < reached && 'bg-accent-tint text-accent-ink',
              index === reached && 'bg-accent text-accent-on',
            )}
          >
            {index < reached && <CircleCheck role="img" aria-label="Done:" />}
            {step.charAt(0).toUpperCase() + step.slice(1)}
          </Pill>
        </li>
      ))}
    </ol>
  );
}
