/*
 * Renders an edit as an optional summary, a scrollable list of steps and a closing count. The
 * count comes from the same array as the list, so the two can't disagree.
 */
import type { LucideIcon } from 'lucide-react';

interface EditStepsProps {
  /**
   * Accepts any type, so a raw argument can be handed over; anything but a non-empty string is
   * left out.
   */
  summary?: unknown;
  steps: { icon: LucideIcon; title: string; preview?: string | undefined }[];
}

/**
 * Only 1 takes the singular: 0 gives “0 changes to apply”.
 */
export const changesToApply = (count: number): string =>
  `${count} ${count === 1 ? 'change' : 'changes'} to apply`;

/** What an edit does to a document, step by step. */
export const EditSteps = ({ summary, steps }: EditStepsProps) => (
  <div className="space-y-2">
    {typeof summary === 'string' && summary !== '' && <p className="font-medium wrap-anywhere">{summary}</p>}
    {steps.length > 0 && (
      <ul className="max-h-80 divide-y divide-line overflow-auto rounded-2 border border-line bg-sheet">
        {steps.map(({ icon: Icon, title, preview }, index) => (
          // A request's steps keep their places.
          // eslint-disable-next-line react/no-array-index-key
          <li key={index} className="flex gap-2.5 px-3 py-2">
            <Icon className="mt-px text-ink-3" />
            <span className="min-w-0 wrap-anywhere">
              {title}
              {preview && <span className="block text-small whitespace-pre-line text-ink-2">{preview}</span>}
            </span>
          </li>
        ))}
      </ul>
    )}
    <p className="text-small text-ink-3">{changesToApply(steps.length)}</p>
  </div>
);
