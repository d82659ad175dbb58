/*
 * Finds the control for a field type, with UnknownField for types that have none.
 */
import type { ComponentType } from 'react';
import { columnControls } from './columnControls.ts';
import type { FieldControlProps } from './fieldControl.ts';
import { LineItemsField } from './LineItemsField.tsx';
import { OptionCardsField } from './OptionCardsField.tsx';
import { UnknownField } from './simpleFields.tsx';

/**
 * The two types added here are missing from columnControls, so neither can stand in a table cell,
 * and LineItemsField needs no import of this map.
 */
const controls = {
  ...columnControls,
  line_items: LineItemsField,
  option_cards: OptionCardsField,
} as Partial<Record<string, ComponentType<FieldControlProps>>>;

/** The control of a field type. */
export const getField = (type: string): ComponentType<FieldControlProps> => controls[type] ?? UnknownField;
