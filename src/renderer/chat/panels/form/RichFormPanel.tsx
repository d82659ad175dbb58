/*
 * Checks the props of a panel against RichFormSchema and draws either the form they describe or a
 * card that can only be dismissed. The form body holds one record of values, keyed by field key,
 * as a draft. Controls report changes by key, and each render works out the visible mistakes and
 * the computed values afresh from that record. Submitting hands over the record only once
 * valuesSchema accepts it, while the alternate action sends its own answer without that check.
 */
import { CircleAlert } from 'lucide-react';
import { useMemo, useState, type SyntheticEvent } from 'react';
import { isRecord } from '#shared/isRecord.ts';
import { RichFormSchema, type RichForm } from '#shared/schemas/richForm.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { AnswerButton } from '../AnswerButton.tsx';
import { ChatCard } from '../ChatCard.tsx';
import { PanelCard } from '../PanelCard.tsx';
import type { PanelProps } from '../panelProps.ts';
import { usePanelDraft } from '../usePanelDraft.ts';
import { computeDerived } from './derivedValues.ts';
import { fieldsOf, initialValues, valuesSchema } from './formValues.ts';
import { RichFormFieldControl } from './RichFormFieldControl.tsx';

/** A grouped form, whoever wrote it. */
export function RichFormPanel(panel: PanelProps) {
  const { props, onCancel } = panel;
  // Parsing again only when props change keeps the same form object between renders, which the
  // memo of fields in the body depends on. On a failed parse data is undefined, and that leads to
  // the card below.
  const { data: form } = useMemo(() => RichFormSchema.safeParse(props), [props]);
  if (form) return <RichFormBody {...panel} form={form} />;
  return (
    <ChatCard
      tone="danger"
      eyebrow="Form unavailable"
      icon={<CircleAlert className="text-failed-ink" />}
      className="max-w-[44rem] text-ui"
      actions={
        <Button size="sm" onClick={onCancel}>
          Dismiss
        </Button>
      }
    >
      <p>This form could not be displayed because its schema is invalid.</p>
    </ChatCard>
  );
}

/**
 * Kept apart from RichFormPanel so that its hooks run only with a parsed form and are never called
 * conditionally.
 */
function RichFormBody({ form, props, variant, onSubmit, onCancel }: PanelProps & { form: RichForm }) {
  const { title, why, layout, groups, submitLabel = 'Submit', alternateAction } = form;
  const fields = useMemo(() => fieldsOf(form), [form]);
  // Prefilled values win by key, so even a prefilled empty string keeps a field's own default out.
  // Anything but a record in props.values counts as no prefills.
  const [values, setValues] = usePanelDraft(props, () =>
    initialValues(form, isRecord(props.values) ? props.values : {}),
  );
  // Mistakes show once the owner means to be done, and go as they are put right.
  const [isChecked, setChecked] = useState(false);
  // Nothing is validated until a submit has failed. From then on each render checks the current
  // values, so a message goes with its cause, and a new mistake shows at once because isChecked is
  // never reset.
  const issues = isChecked ? (valuesSchema(fields).safeParse(values).error?.issues ?? []) : [];
  // valuesSchema puts the field key first in each path. A value of 3 with min 5 and max 1 reads
  // "Must be at least 5. Must be at most 1"; with no issue the empty join becomes undefined.
  const errorOf = (key: string) =>
    issues
      .filter(({ path }) => path[0] === key)
      .map(({ message }) => message)
      .join('. ') || undefined;
  const derived = computeDerived(form, values);

  const submit = (event: SyntheticEvent) => {
    // Without this the browser would carry out its own form submission and load a page.
    event.preventDefault();
    // Validates anew because issues stays empty before the first failed attempt, whatever the
    // values are.
    if (valuesSchema(fields).safeParse(values).success) onSubmit(values);
    else setChecked(true);
  };
  return (
    // The form says itself what is wrong.
    <form noValidate onSubmit={submit}>
      <PanelCard
        flag="Question"
        variant={variant}
        title={title}
        actions={
          <>
            <AnswerButton type="submit" variant="accent">
              {submitLabel}
            </AnswerButton>
            {alternateAction && (
              <AnswerButton onClick={() => onSubmit({ answer: alternateAction.value })}>
                {alternateAction.label}
              </AnswerButton>
            )}
            <AnswerButton variant="quiet" onClick={onCancel}>
              Cancel
            </AnswerButton>
          </>
        }
      >
        {why && <p className="text-ink-2">{why}</p>}
        <div
          className={cn(
            'grid grid-cols-[minmax(0,1fr)] gap-x-8 gap-y-5',
            layout === 'two_column' && '@2xl:grid-cols-2',
          )}
        >
          {groups.map((group) => (
            <fieldset key={group.key} className="min-w-0">
              {group.label && <legend className="mb-2 text-title font-semibold">{group.label}</legend>}
              <div className="grid grid-cols-6 gap-x-4 gap-y-3">
                {group.fields.map((field) => (
                  <RichFormFieldControl
                    key={field.key}
                    {...{ field, fields, values }}
                    error={errorOf(field.key)}
                    onChange={(key, value) => setValues((known) => ({ ...known, [key]: value }))}
                  />
                ))}
              </div>
            </fieldset>
          ))}
        </div>
        {derived.length > 0 && (
          <dl aria-live="polite" className="divide-y divide-line border-y border-line">
            {derived.map(({ label, text }, index) => (
              // A form's computed values keep their places.
              // eslint-disable-next-line react/no-array-index-key
              <div key={index} className="flex justify-between gap-4 py-1.5">
                <dt className="text-ink-2">{label}</dt>
                <dd className="font-semibold">{text}</dd>
              </div>
            ))}
          </dl>
        )}
      </PanelCard>
    </form>
  );
}
