/*
 * Lets the owner tick items from a list and confirms with the ids of those chosen. The selection
 * is an array of ids held as a panel draft, and each checkbox is derived from it, so `toggle` is
 * the one place where ticking changes it. `min` and `max` bound what can be confirmed, while Skip
 * goes round them with an empty selection.
 */
import { isRecord } from '#shared/isRecord.ts';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { AnswerButton } from '../AnswerButton.tsx';
import { PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';
import { usePanelDraft } from '../usePanelDraft.ts';

/**
 * `id` is what gets selected and sent; the label and description are only shown.
 */
interface Item {
  id: string;
  label: string;
  description: string | undefined;
}

const isText = (value: unknown): value is string => typeof value === 'string';

/**
 * An item without a text `id` is dropped, since it could be neither selected nor reported. A
 * missing label falls back to the id.
 */
const readItems = (items: unknown): Item[] =>
  (Array.isArray(items) ? items : []).filter(isRecord).flatMap(({ id, label, description }) =>
    isText(id)
      ? {
          id,
          label: isText(label) ? label : id,
          description: isText(description) ? description : undefined,
        }
      : [],
  );

/** Several things to choose from. */
export function MultiSelectPanel({ props, variant, onSubmit, onCancel }: PanelProps) {
  const { title, preselected } = props;
  const items = readItems(props.items);
  // Without limits, 0 and undefined let any number through, even an empty selection.
  const min = typeof props.min === 'number' ? props.min : 0;
  const max = typeof props.max === 'number' ? props.max : undefined;
  // `preselected` counts only until a draft exists for these `props`.
  const [selected, setSelected] = usePanelDraft(props, () =>
    Array.isArray(preselected) ? preselected.filter(isText) : [],
  );
  // Stops further ticks, whereas `isAllowed` governs Confirm. They differ at the limit: with `max`
  // 3 and three selected, the list is full and may still be confirmed. With four preselected,
  // Confirm stays disabled until one is removed.
  const isFull = max !== undefined && selected.length >= max;
  const isAllowed = selected.length >= min && (max === undefined || selected.length <= max);

  const toggle = (id: string) => {
    // Removing comes first, so that a full selection can still be reduced. A new id goes to the
    // end, which makes the order sent the order of ticking.
    if (selected.includes(id)) setSelected(selected.filter((other) => other !== id));
    else if (!isFull) setSelected([...selected, id]);
  };
  return (
    <PanelCard
      flag="Question"
      variant={variant}
      title={isText(title) && title !== '' ? title : 'Select items'}
      meta={
        <span role="status">{`${selected.length} selected${max === undefined ? '' : ` (max ${max})`}`}</span>
      }
      actions={
        <>
          <AnswerButton variant="accent" disabled={!isAllowed} onClick={() => onSubmit({ selected })}>
            Confirm
          </AnswerButton>
          <AnswerButton onClick={() => onSubmit({ selected: [], skipped: true })}>Skip</AnswerButton>
          <AnswerButton variant="quiet" onClick={onCancel}>
            Cancel
          </AnswerButton>
        </>
      }
    >
      {items.length === 0 ? (
        <p className="text-ink-2">No items</p>
      ) : (
        <ul className="max-h-[300px] divide-y divide-line overflow-auto rounded-2 border border-line bg-sheet">
          {items.map(({ id, label, description }) => (
            <li key={id}>
              <Checkbox
                className="w-full px-3 py-2 hover:bg-hover [&>span:last-child]:min-w-0"
                checked={selected.includes(id)}
                onCheckedChange={() => toggle(id)}
                label={
                  <span title={[label, description].filter(Boolean).join('\n')}>
                    <span className="block truncate">{label}</span>
                    {description && (
                      <span className="block truncate text-small text-ink-2">{description}</span>
                    )}
                  </span>
                }
              />
            </li>
          ))}
        </ul>
      )}
    </PanelCard>
  );
}
