/*
 * Draws an editable, ordered list of plan items, along with the small text inputs used in it and
 * around it. The list holds no state: each change, move, removal or addition builds a new array
 * and hands it to `onChange`, and the caller passes the result back as `items`. What a row shows
 * is up to the caller's `head` and `body`, which get an `update` bound to their item.
 */
import { ArrowDown, ArrowUp, Plus, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { ROWS } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';

/** `name` is "section 2", for the names of its controls. */
type Controls<Item> = (item: Item, update: (changes: Partial<Item>) => void, name: string) => ReactNode;

interface PlanListProps<Item> {
  heading: string;
  noun: string;
  items: Item[];
  /**
   * Must be unique in the list and must not change while the item is edited. A key taken from the
   * title would mount the row anew at every keystroke and lose the focus.
   */
  keyOf: (item: Item) => string;
  /**
   * Gets the present items, so that the new one can take an id and a number from them.
   */
  create: (items: Item[]) => Item;
  onChange: (items: Item[]) => void;
  /** In the item's first line. */
  head: Controls<Item>;
  body?: Controls<Item>;
}

/** Sections, slides or columns: each can be changed, moved and removed, except the only one. */
export function PlanList<Item>({
  heading,
  noun,
  items,
  keyOf,
  create,
  onChange,
  head,
  body,
}: PlanListProps<Item>) {
  return (
    <section aria-label={heading}>
      <h2 className="mb-2 text-title">{heading}</h2>
      <ol className={ROWS}>
        {items.map((item, at) => {
          const name = `${noun} ${at + 1}`;
          // Merges into the item as it was at this render. Changes that belong together must go in
          // one call, since a second call from the same handler would start from the old item and
          // undo the first.
          const update = (changes: Partial<Item>) => onChange(items.with(at, { ...item, ...changes }));
          // The list without this item serves three ends: it is the result of a removal, its
          // length is the index of the last item, and when it is empty the item is the only one.
          const others = items.toSpliced(at, 1);
          // `place` counts in the list without the item. Moving A down in [A, B, C] inserts it at
          // 1 in [B, C], which gives [B, A, C].
          const moveTo = (place: number) => onChange(others.toSpliced(place, 0, item));
          return (
            <li key={keyOf(item)} className="grid grid-cols-[1.25rem_minmax(0,1fr)_auto] gap-1.5 py-2.5">
              <span className="self-center text-small text-ink-3">{at + 1}</span>
              <div className="flex gap-1.5">{head(item, update, name)}</div>
              <div className="flex items-center">
                <IconButton
                  icon={ArrowUp}
                  label={`Move ${name} up`}
                  disabled={at === 0}
                  onClick={() => moveTo(at - 1)}
                />
                <IconButton
                  icon={ArrowDown}
                  label={`Move ${name} down`}
                  disabled={at === others.length}
                  onClick={() => moveTo(at + 1)}
                />
                <IconButton
                  icon={Trash2}
                  label={`Remove ${name}`}
                  disabled={others.length === 0}
                  onClick={() => onChange(others)}
                />
              </div>
              {body && <div className="col-start-2 grid gap-1.5">{body(item, update, name)}</div>}
            </li>
          );
        })}
      </ol>
      <Button variant="quiet" size="sm" className="mt-2" onClick={() => onChange([...items, create(items)])}>
        <Plus />
        Add {noun}
      </Button>
    </section>
  );
}

interface TextProps<Value = string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
}

export const isBlank = (text: string): boolean => text.trim() === '';

/**
 * Only shows the message; keeping the owner from going on is left to the caller's own `isBlank`
 * check.
 */
export function TextField({ label, value, onChange, isRequired }: TextProps & { isRequired?: boolean }) {
  return (
    <Field label={label} error={isRequired && isBlank(value) && 'Fill this in to go on.'}>
      <Input value={value} onChange={({ target }) => onChange(target.value)} />
    </Field>
  );
}

export function TitleInput({ label, value, onChange }: TextProps) {
  return (
    <Input
      aria-label={label}
      aria-invalid={isBlank(value)}
      placeholder="Fill this in to go on"
      className="min-w-0 flex-1 font-medium"
      value={value}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}

/**
 * Lines are kept just as typed, empty ones too, because dropping them here would swallow the line
 * break before the next point is begun. A cleared box gives [''], not []; `normalizeOutline`
 * removes such blanks later.
 */
export function KeyPoints({ label, value, onChange }: TextProps<string[]>) {
  return (
    <TextArea
      rows={1}
      aria-label={label}
      placeholder="Key points, one on each line"
      value={value.join('\n')}
      onChange={({ target }) => onChange(target.value.split('\n'))}
    />
  );
}
