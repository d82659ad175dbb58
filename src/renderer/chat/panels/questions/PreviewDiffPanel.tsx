/*
 * Shows the line differences between an original and a proposed text and asks for a decision. Both
 * texts are compared once, and that one list of lines feeds the rendered rows as well as the
 * counts in the header. Accept submits an action, while Reject goes through `onCancel` and submits
 * nothing.
 */
import { useMemo } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { computeDiff, type DiffLine } from '../../model/changes/diffTexts.ts';
import { AnswerButton } from '../AnswerButton.tsx';
import { PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';

/**
 * Keyed by every kind of `DiffLine`, as is `lineStyles`, so a new kind fails to compile until both
 * have an entry. The space for `same` keeps unchanged text in line with marked text.
 */
const marks: Record<DiffLine['kind'], string> = { same: ' ', add: '+', remove: '-' };
const lineStyles: Record<DiffLine['kind'], string> = {
  same: 'text-ink-2',
  add: 'bg-done-tint text-done-ink',
  remove: 'bg-failed-tint text-failed-ink',
};

/**
 * Only a value that is no string gets the fallback; an empty string is kept.
 */
const given = (value: unknown, otherwise: string): string => (typeof value === 'string' ? value : otherwise);

/** A text and what an agent would make of it. */
export function PreviewDiffPanel({ props, variant, onSubmit, onCancel }: PanelProps) {
  const original = given(props.original, '');
  const proposed = given(props.proposed, '');
  // Strings are compared by value, so rendering again with equal texts doesn't repeat the
  // comparison, even when `props` is a new object.
  const lines = useMemo(() => computeDiff(original, proposed), [original, proposed]);
  const countOf = (kind: DiffLine['kind']) => lines.filter((line) => line.kind === kind).length;
  // A count of zero is left out of the header, so equal texts show neither number.
  const [added, removed] = [countOf('add'), countOf('remove')];
  return (
    <PanelCard
      flag="Approval"
      variant={variant}
      title={given(props.title, 'Review Changes')}
      meta={
        <span className="flex gap-2 font-semibold">
          {added > 0 && <span className="text-done-ink">+{added}</span>}
          {removed > 0 && <span className="text-failed-ink">-{removed}</span>}
        </span>
      }
      actions={
        <>
          <AnswerButton variant="accent" onClick={() => onSubmit({ action: 'accept' })}>
            Accept
          </AnswerButton>
          <AnswerButton onClick={onCancel}>Reject</AnswerButton>
        </>
      }
    >
      <pre
        // Scrolled by keyboard as well.
        tabIndex={0}
        className="max-h-[300px] overflow-auto rounded-2 border border-line bg-sheet py-2 font-mono text-small"
      >
        {lines.map(({ kind, text }, index) => (
          // The lines of one comparison keep their places.
          // eslint-disable-next-line react/no-array-index-key
          <div key={index} className={cn('px-3 wrap-anywhere whitespace-pre-wrap', lineStyles[kind])}>
            {`${marks[kind]} ${text}`}
          </div>
        ))}
      </pre>
    </PanelCard>
  );
}
