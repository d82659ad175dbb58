import { z } from 'zod';
import { analyzeDerivedExpression } from '../forms/analyzeDerivedExpression.ts';

const common = {
  /** Unique in the form; the name under which the value is answered and expressions read it. */
  key: z.string().min(1),
  label: z.string(),
  required: z.boolean().default(false),
  description: z.string().optional(),
  /** "third" or "half" of a row on a wide window; anything else is a whole one. */
  width: z.string().optional(),
  /** Used where no prefilled value names the field. */
  value: z.unknown().optional(),
};
const numberBounds = {
  min: z.number().optional(),
  max: z.number().optional(),
  step: z.number().positive().optional(),
};
const textBounds = { min: z.string().optional(), max: z.string().optional() };
const placeholder = z.string().optional();
const reveals = z.array(z.string()).optional();

const simpleFields = [
  z.object({ ...common, type: z.literal('text'), placeholder }),
  z.object({
    ...common,
    type: z.literal('textarea'),
    placeholder,
    rows: z.int().min(1).max(40).optional(),
  }),
  z.object({ ...common, type: z.literal('number'), placeholder, ...numberBounds }),
  z.object({
    ...common,
    type: z.literal('select'),
    options: z.array(z.union([z.string(), z.object({ value: z.string(), label: z.string() })])),
    reveals,
    revealWhen: z.unknown().optional(),
  }),
  z.object({ ...common, type: z.literal('toggle'), placeholder, reveals }),
  z.object({ ...common, type: z.literal('date'), ...textBounds }),
  z.object({ ...common, type: z.literal('time'), ...textBounds, step: z.number().positive().optional() }),
  z.object({
    ...common,
    type: z.literal('quantity'),
    unit: z.string().optional(),
    units: z.array(z.string()).optional(),
    ...numberBounds,
  }),
  z.object({
    ...common,
    type: z.literal('entity'),
    display: z.string().optional(),
    metadata: z.string().optional(),
    entityKind: z.string().optional(),
  }),
] as const;

const total = z.boolean().optional();

/** A column of a table of line items. One with a total is summed in the footer. */
const ColumnSchema = z.discriminatedUnion('type', simpleFields).and(z.object({ total }));
export type RichFormColumn = z.infer<typeof ColumnSchema>;

const OptionCardSchema = z.object({
  id: z.string(),
  label: z.string(),
  description: z.string().optional(),
  stats: z.array(z.object({ label: z.string(), value: z.string() })).optional(),
  /** Facts about the option, by which another field's value can rule it out. */
  data: z.record(z.string(), z.unknown()).optional(),
});
export type OptionCard = z.infer<typeof OptionCardSchema>;

const RichFormFieldSchema = z.discriminatedUnion('type', [
  ...simpleFields,
  z.object({
    ...common,
    type: z.literal('line_items'),
    columns: z.array(ColumnSchema).min(1),
    minRows: z.int().min(0).max(200).default(0),
    maxRows: z.int().min(0).optional(),
    addLabel: z.string().optional(),
  }),
  z.object({
    ...common,
    type: z.literal('option_cards'),
    options: z.array(OptionCardSchema),
    requires: z.object({ field: z.string(), optionPath: z.string() }).optional(),
    dataAge: z.string().optional(),
  }),
]);
export type RichFormField = z.infer<typeof RichFormFieldSchema>;

const DerivedValueSchema = z.object({
  key: z.string().min(1),
  label: z.string(),
  expr: z.string(),
  format: z.enum(['currency', 'percent']).optional(),
  // What the window's number formats refuse would take the whole form down with it.
  currency: z
    .string()
    .regex(/^[a-z]{3}$/i, 'Use a currency code of three letters')
    .optional(),
  decimals: z.int().min(0).max(20).optional(),
  suffix: z.string().optional(),
});
export type DerivedValue = z.infer<typeof DerivedValueSchema>;

/** A grouped form that an agent, or the window itself, asks the owner to fill in. */
export const RichFormSchema = z
  .looseObject({
    title: z.string(),
    why: z.string().optional(),
    layout: z.enum(['single', 'two_column']).default('single'),
    presentation: z.enum(['inline', 'modal']).default('inline'),
    groups: z.array(z.object({ key: z.string(), label: z.string(), fields: z.array(RichFormFieldSchema) })),
    derived: z.array(DerivedValueSchema).default(() => []),
    submitLabel: z.string().optional(),
    /** A second answer that the owner can give in place of the filled form. */
    alternateAction: z.object({ label: z.string(), value: z.string() }).optional(),
  })
  .superRefine(({ groups, derived }, ctx) => {
    const report = (message: string, path: (string | number)[] = ['groups']) =>
      ctx.addIssue({ code: 'custom', message, path });
    const fields = groups.flatMap((group) => group.fields);
    fieldProblems(fields).forEach((message) => report(message));
    const names = new Set(fields.map(({ key }) => key));
    derived.forEach(({ key, expr }, index) => {
      const { error, references } = analyzeDerivedExpression(expr);
      const path = ['derived', index, 'expr'];
      if (error !== undefined) return report(error, path);
      for (const reference of references) {
        if (names.has(reference.split('.')[0] ?? '')) continue;
        report(`Derived expression references undeclared field: ${reference}`, path);
      }
      // Only what stands further down may use it, so that values can be computed in this order.
      names.add(key);
    });
  });
export type RichForm = z.infer<typeof RichFormSchema>;

const repeated = (keys: string[]): string[] => keys.filter((key, index) => keys.indexOf(key) < index);

function fieldProblems(fields: RichFormField[]): string[] {
  const problems: string[] = [];
  const known = new Set<string>();
  for (const field of fields) {
    if (known.has(field.key)) problems.push(`Duplicate field key: ${field.key}`);
    known.add(field.key);
    if (field.type !== 'line_items') continue;
    for (const key of repeated(field.columns.map((column) => column.key))) {
      problems.push(`Duplicate line_items column key: ${key}`);
    }
    if (field.maxRows !== undefined && field.maxRows < field.minRows) {
      problems.push(`${field.key}.maxRows must be >= minRows`);
    }
  }
  for (const field of fields) {
    if (field.type === 'toggle' || field.type === 'select') {
      for (const target of field.reveals ?? []) {
        if (!known.has(target)) problems.push(`Reveal target does not exist: ${target}`);
      }
    }
    if (field.type === 'option_cards' && field.requires && !known.has(field.requires.field)) {
      problems.push(`Option requirement field does not exist: ${field.requires.field}`);
    }
  }
  return problems;
}
