import { isRecord } from '#shared/isRecord.ts';

export interface FormField {
  key: string;
  label: string;
  type: string;
  options: string[];
  required: boolean;
  placeholder: string | undefined;
}

/** The fields as a model has written them, without what cannot be one. */
export function readFormFields(fields: unknown): FormField[] {
  return (Array.isArray(fields) ? fields : []).filter(isRecord).flatMap((field) => {
    const { key, label, type, options, required, placeholder } = field;
    if (typeof key !== 'string') return [];
    return {
      key,
      label: typeof label === 'string' && label !== '' ? label : key,
      type: typeof type === 'string' ? type : 'text',
      options: (Array.isArray(options) ? options : []).filter((option) => typeof option === 'string'),
      required: required === true,
      placeholder: typeof placeholder === 'string' ? placeholder : undefined,
    };
  });
}

const EMPTY = new Map<string, unknown>([
  ['toggle', false],
  ['number', 0],
]);

/** What was filled in already, and something of its type for every other field. */
export const startValues = (
  fields: FormField[],
  given: Record<string, unknown>,
): Record<string, unknown> => ({
  ...Object.fromEntries(fields.map(({ key, type }) => [key, EMPTY.get(type) ?? ''])),
  ...given,
});
