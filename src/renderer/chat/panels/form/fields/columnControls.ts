import type { ComponentType } from 'react';
import type { RichFormColumn } from '#shared/schemas/richForm.ts';
import type { FieldControlProps } from './fieldControl.ts';
import { QuantityField } from './QuantityField.tsx';
import {
  DateField,
  EntityField,
  NumberField,
  SelectField,
  TextareaField,
  TextField,
  TimeField,
  ToggleField,
} from './simpleFields.tsx';

type Controls = { [Type in RichFormColumn['type']]: ComponentType<FieldControlProps<Type>> };

const controls: Controls = {
  text: TextField,
  textarea: TextareaField,
  number: NumberField,
  select: SelectField,
  toggle: ToggleField,
  date: DateField,
  time: TimeField,
  quantity: QuantityField,
  entity: EntityField,
};

/** What can stand in a table. The control of a type is only ever given a field of that type. */
export const columnControls = controls as Partial<Record<string, ComponentType<FieldControlProps>>>;
