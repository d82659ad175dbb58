/*
 * Turns the values of a form into a chat message. The fields of all groups are flattened in order,
 * each value is worded according to its field's type, and a field whose text comes out empty gets
 * no line. Line items recurse: the columns of a row go through the same formatting as the fields
 * themselves.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { RichForm, RichFormColumn, RichFormField } from '#shared/schemas/richForm.ts';

type Field = RichFormField | RichFormColumn;

/** What a field's value reads like in the conversation; empty when there is nothing to show. */
function formatFieldValue(field: Field, value: unknown): string {
  // Comes before the check for empty values, so that an entity with a display name is listed even
  // without an id.
  if (field.type === 'entity') {
    const id = asText(value);
    return field.display ? (id ? `${field.display} (${id})` : field.display) : id;
  }
  // A toggle set to false passes this check and reads "No"; one that was never set is left out.
  if (value === undefined || value === null || value === '') return '';

  switch (field.type) {
    case 'toggle':
      return value ? 'Yes' : 'No';
    case 'select': {
      const options = field.options.map((option) =>
        typeof option === 'string' ? { value: option, label: option } : option,
      );
      return options.find((option) => option.value === value)?.label ?? asText(value);
    }
    case 'option_cards':
      return field.options.find((option) => option.id === value)?.label ?? asText(value);
    case 'quantity': {
      // An empty string survives ??, so { value: '', unit: 'kg' } does not fall back to amount.
      const { amount, unit } = isRecord(value)
        ? { amount: value.value ?? value.amount, unit: value.unit ?? field.unit }
        : { amount: value, unit: field.unit };
      // A unit alone is no answer: the number was never filled in.
      return asText(amount) === '' ? '' : `${asText(amount)} ${asText(unit)}`.trim();
    }
    case 'line_items':
      return Array.isArray(value)
        ? value.map((row, index) => formatRow(field.columns, row, index)).join('')
        : '';
    default:
      return asText(value);
  }
}

function formatRow(columns: RichFormColumn[], row: unknown, index: number): string {
  const cells = columns.flatMap((column) => {
    const text = formatFieldValue(column, isRecord(row) ? row[column.key] : undefined);
    return text === '' ? [] : [`${column.label} ${text}`];
  });
  // The leading line break puts even the first row below the field's label.
  return `\n  ${index + 1}. ${cells.join(' · ')}`;
}

function asText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** A submitted form as the owner's message in the conversation. */
export function describeFormSubmission(
  label: string,
  { groups }: Pick<RichForm, 'groups'>,
  values: Record<string, unknown>,
): string {
  const lines = groups
    .flatMap(({ fields }) => fields)
    .flatMap((field) => {
      const text = formatFieldValue(field, values[field.key]);
      return text === '' ? [] : [`- ${field.label}: ${text}`];
    });
  return lines.length > 0
    ? [`I filled out the ${label}:`, ...lines].join('\n')
    : `I filled out the ${label}.`;
}
