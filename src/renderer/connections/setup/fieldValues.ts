import type { IntegrationTemplate, SetupField } from '#shared/integrationTemplate.ts';

export type FieldValues = Record<string, string>;
type Fields = Pick<IntegrationTemplate, 'credentialFields' | 'configFields'>;

export const isToggleField = (field: SetupField): boolean => field.type === 'toggle';

export const toggleIsOn = (value: string | undefined, defaultValue: string | undefined): boolean =>
  (value ?? defaultValue) === 'true';

export const fieldsOf = ({ credentialFields = [], configFields = [] }: Fields): SetupField[] => [
  ...credentialFields,
  ...configFields,
];

export function initialFieldValues(fields: readonly SetupField[], stored: FieldValues = {}): FieldValues {
  const values: FieldValues = {};
  for (const field of fields) {
    const value = isToggleField(field)
      ? String(toggleIsOn(stored[field.key], field.defaultValue))
      : (stored[field.key] ?? field.defaultValue);
    if (value !== undefined) values[field.key] = value;
  }
  return values;
}

/** What a form sends. With `touched`, on an edit, no credential that the owner left alone is overwritten. */
export function buildFieldPayload(
  template: Fields,
  values: FieldValues,
  touched?: ReadonlySet<string>,
): FieldValues {
  const payload: FieldValues = {};
  const sendIfTouched = (key: string) => {
    const value = values[key];
    if (value !== undefined && (!touched || touched.has(key))) payload[key] = value;
  };
  for (const { key } of template.credentialFields ?? []) {
    sendIfTouched(key);
    // What is pasted often brings a blank along, and the service would refuse it.
    if (payload[key]) payload[key] = payload[key].trim();
  }
  for (const field of template.configFields ?? []) {
    const value = values[field.key];
    if (isToggleField(field)) sendIfTouched(field.key);
    else if (value?.trim()) payload[field.key] = value;
    else if (touched?.has(field.key)) payload[field.key] = '';
  }
  return payload;
}

/** The first field that must be filled and is not. `storedKeys` have a value that the form never sees. */
export const firstMissingRequiredField = (
  template: Fields,
  values: FieldValues,
  storedKeys: readonly string[] = [],
): SetupField | undefined =>
  fieldsOf(template).find(
    ({ key, required }) => required && !values[key]?.trim() && !storedKeys.includes(key),
  );
