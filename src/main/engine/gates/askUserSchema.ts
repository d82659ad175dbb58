/**
 * Builds the JSON Schema and the prose description for putting a question to the user. Two small
 * helpers make the string and array nodes; the shapes of form fields, rich forms and selectable
 * items are put together from them and nested in the exported input schema. The panel types share
 * that one flat schema, so which property goes with which panel is told in descriptions and not
 * enforced: `min` beside a confirmation would still match. Both helpers leave the description key
 * out when none is given, so `text()` gives just `{ type: 'string' }`.
 */
const text = (description?: string) => ({ type: 'string', ...(description && { description }) });
const list = (items: object, description?: string) => ({
  type: 'array',
  items,
  ...(description && { description }),
});

/**
 * Nothing here ties `options` to the type, so a select without choices still matches.
 */
const field = {
  type: 'object',
  properties: {
    key: text(),
    label: text(),
    type: { type: 'string', enum: ['text', 'textarea', 'number', 'select', 'toggle'] },
    options: list(text(), 'Choices for select type'),
    required: { type: 'boolean' },
    placeholder: text(),
  },
  required: ['key', 'label', 'type'],
};

/**
 * Groups are left as plain objects at this level: `{ title: 'Order', groups: [{}] }` matches, and
 * what a group must hold has to be checked after that.
 */
const richForm = {
  type: 'object',
  description:
    'Validated RichForm schema (panelType="rich_form" only): title, layout, presentation, groups with typed fields, derived expressions, and optional submit/alternate actions.',
  properties: {
    title: text(),
    why: text(),
    layout: { type: 'string', enum: ['single', 'two_column'] },
    presentation: { type: 'string', enum: ['inline', 'modal'] },
    groups: list({ type: 'object' }),
    derived: list({ type: 'object' }),
    submitLabel: text(),
    alternateAction: { type: 'object' },
  },
  required: ['title', 'groups'],
};

/**
 * `preselected` in the input schema names items by this `id`.
 */
const item = {
  type: 'object',
  properties: { id: text(), label: text(), description: text() },
  required: ['id', 'label'],
};

/**
 * The panel names here must stay in step with the `panelType` enum and the property descriptions
 * below.
 */
export const ASK_USER_DESCRIPTION = `Ask the user a question and wait for their response. Supports multiple panel types:
- Default (no panelType): optional multiple-choice buttons plus a text field (user can always send a custom reply instead of picking an option).
- "form": structured form with typed fields (text, textarea, number, select, toggle).
- "rich_form": grouped schema-driven form with dates, times, quantities, line items, option cards, entities, conditional reveals, and renderer-computed derived values. Put the schema in richForm and optional prefills in values.
- "multi_select": pick multiple items from a list (with optional min/max constraints).
- "confirmation": yes/no confirmation dialog.`;

/**
 * The default panel has no name in the `panelType` enum: it is chosen by leaving that property
 * out.
 */
export const ASK_USER_INPUT_SCHEMA = {
  type: 'object',
  properties: {
    plainText: {
      type: 'boolean',
      description: 'Show confirmation text literally, preserving the exact content being approved.',
    },
    question: text('The question to ask (used as title for form/multi_select panels)'),
    options: list(
      text(),
      'Multiple-choice options (default panel type only). RANK them most-recommended first and append " (recommended)" to the single best option, e.g. ["Split per ticker (recommended)", "One fan-out op", "Decide later"]',
    ),
    inputId: text('Unique ID for this input request'),
    panelType: {
      type: 'string',
      enum: ['form', 'rich_form', 'multi_select', 'confirmation'],
      description: 'Rich panel type. Omit for default ask_user text/options panel.',
    },
    fields: list(field, 'Form fields (panelType="form" only)'),
    richForm,
    values: { type: 'object', description: 'Optional prefilled values for form or rich_form fields.' },
    items: list(item, 'Selectable items (panelType="multi_select" only)'),
    preselected: list(text(), 'Pre-selected item IDs (panelType="multi_select" only)'),
    min: { type: 'number', description: 'Min selections (panelType="multi_select" only)' },
    max: { type: 'number', description: 'Max selections (panelType="multi_select" only)' },
  },
  required: ['question', 'inputId'],
};
