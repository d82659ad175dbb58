import { cn } from '#renderer/ui/cn.ts';
import { ExactText } from '#renderer/ui/ExactText.tsx';
import { diffWords, type DiffSegment } from '../../model/changes/diffTexts.ts';
import type { EditChange } from '#shared/approval/index.ts';

const segStyle: Record<DiffSegment['type'], string> = {
  same: 'text-ink-2',
  added: 'bg-done-tint text-done-ink underline underline-offset-3',
  // What replaced it stands right behind.
  removed: 'bg-failed-tint text-failed-ink line-through [&:has(+ins)]:mr-1',
};
const segElement = { same: 'span', added: 'ins', removed: 'del' } as const;

/** A text with what was taken out and what came in. */
export const InlineDiff = ({ segments }: { segments: DiffSegment[] }) => (
  <p className="font-serif text-body wrap-anywhere whitespace-pre-wrap">
    {segments.map(({ type, value }, index) => {
      const Element = segElement[type];
      return (
        // The segments of one comparison keep their places.
        // eslint-disable-next-line react/no-array-index-key
        <Element key={index} className={cn('rounded-1 no-underline', segStyle[type])}>
          <ExactText>{value}</ExactText>
        </Element>
      );
    })}
  </p>
);

function segmentsOf({ before, after }: EditChange): DiffSegment[] {
  if (before !== undefined && after !== undefined) return diffWords(before, after);
  if (after !== undefined) return [{ type: 'added', value: after }];
  return before === undefined ? [] : [{ type: 'removed', value: before }];
}

function ChangeItem({ change }: { change: EditChange }) {
  const segments = segmentsOf(change);
  return (
    <li className="space-y-1 px-3 py-2">
      <h4 className="text-small font-semibold text-ink-3">{change.label}</h4>
      {segments.length > 0 && <InlineDiff segments={segments} />}
    </li>
  );
}

/** Proposed changes to a text, each with its words before and after. */
export const CopilotChangeList = ({ changes }: { changes: readonly EditChange[] }) => (
  <div className="space-y-2">
    {changes.length > 0 && (
      <ul
        // Scrolled by keyboard as well.
        tabIndex={0}
        className="max-h-80 divide-y divide-line overflow-auto rounded-2 border border-line bg-sheet"
      >
        {changes.map((change, index) => (
          // The changes of one proposal keep their places.
          // eslint-disable-next-line react/no-array-index-key
          <ChangeItem key={index} change={change} />
        ))}
      </ul>
    )}
    <p className="text-small text-ink-3">
      {changes.length} {changes.length === 1 ? 'change' : 'changes'} to apply
    </p>
  </div>
);
