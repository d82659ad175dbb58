/*
 * Tests the rules behind the form without drawing it: starting values, visibility, validation,
 * derived values and the enabling of option cards. Most cases build a form through the real schema
 * and pass its fields and a record of values to the function under test, so a change in the
 * schema's defaults can show up here as well.
 */
import { expect, it } from 'vitest';
import { RichFormSchema, type RichForm } from '#shared/schemas/richForm.ts';
import { computeDerived, formatDerived } from './derivedValues.ts';
import { fieldsOf, initialValues, isVisible, optionEnabled, valuesSchema } from './formValues.ts';

/**
 * Puts all fields in one group and gives each the label 'Label', which is why the messages below
 * begin with it. A field can bring its own label, since it is spread last. The parse throws on a
 * form that breaks the schema.
 */
const form = (fields: object[], more: object = {}): RichForm =>
  RichFormSchema.parse({
    title: 'Order',
    groups: [{ key: 'g', label: 'G', fields: fields.map((field) => ({ label: 'Label', ...field })) }],
    ...more,
  });

it('starts with what was filled in, then with what the fields say', () => {
  const fields = [
    { key: 'a', type: 'text', value: 'default' },
    { key: 'b', type: 'text', value: 'default' },
    { key: 'c', type: 'toggle' },
    { key: 'd', type: 'line_items', columns: [{ key: 'x', label: 'X', type: 'text' }] },
    { key: 'e', type: 'select', options: ['x'] },
  ];
  // A given value beats the default, and a key that no field has survives. The select starts
  // empty; its first option is not picked.
  expect(initialValues(form(fields), { a: 'given', other: 1 })).toEqual({
    a: 'given',
    b: 'default',
    c: false,
    d: [],
    e: '',
    other: 1,
  });
});

it.each([
  [{}, []],
  [{ on: true }, ['a']],
  [{ size: 'small' }, ['b']],
  [{ size: 'large' }, ['a', 'b']],
])('with %j shows %j', (values, shown) => {
  const options = ['small', 'large'];
  // One revealer is enough to show a field. Here a appears through the switch or through size at
  // 'large' only, while b appears through size2 at any choice, as that one has no revealWhen.
  const fields = fieldsOf(
    form([
      { key: 'on', type: 'toggle', reveals: ['a'] },
      { key: 'size', type: 'select', options, reveals: ['a'], revealWhen: 'large' },
      { key: 'size2', type: 'select', options, reveals: ['b'] },
      { key: 'a', type: 'text' },
      { key: 'b', type: 'text' },
    ]),
  );
  // size2 copies size, so 'large' reveals a and b, but 'small' only b. Without a size it is empty
  // and reveals nothing.
  const all = { ...values, size2: 'size' in values ? values.size : '' };
  expect(['a', 'b'].filter((key) => isVisible({ key }, fields, all))).toEqual(shown);
});

// Some cases guard an order of checks. A switch that is off holds false, which counts as a value,
// so required is met. The emptied number must be passed over before the limits are compared,
// because Number('') is 0 and would fall below the minimum of 1.
it.each<[string, object, unknown, string[]]>([
  ['an empty text', { type: 'text', required: true }, '', ['Label is required']],
  ['a switch that is off', { type: 'toggle', required: true }, false, []],
  [
    'an amount without a number',
    { type: 'quantity', required: true },
    { value: '', unit: 'kg' },
    ['Label is required'],
  ],
  ['something that is only shown', { type: 'entity', required: true }, '', []],
  ['too little', { type: 'number', min: 1 }, 0, ['Must be at least 1']],
  [
    'neither enough nor little enough',
    { type: 'quantity', min: 5, max: 1 },
    { value: 3 },
    ['Must be at least 5', 'Must be at most 1'],
  ],
  ['an emptied number', { type: 'number', min: 1 }, '', []],
  [
    'too few lines',
    { type: 'line_items', minRows: 1, columns: [{ key: 'x', label: 'X', type: 'text' }] },
    [],
    ['Add at least 1 line'],
  ],
])('checks %s', (_, field, value, messages) => {
  const fields = fieldsOf(form([{ key: 'a', ...field }]));
  const { error } = valuesSchema(fields).safeParse({ a: value });
  // Compares the paths too, since the panel finds a field's messages by the key in the path.
  expect((error?.issues ?? []).map(({ path, message }) => [path, message])).toEqual(
    messages.map((message) => [['a'], message]),
  );
});

// The same empty text passes while the switch is off and fails once it is on, so only visibility
// decides.
it('does not ask for what is hidden', () => {
  const fields = fieldsOf(
    form([
      { key: 'on', type: 'toggle', reveals: ['a'] },
      { key: 'a', type: 'text', required: true },
    ]),
  );
  expect(valuesSchema(fields).safeParse({ on: false, a: '' }).success).toBe(true);
  expect(valuesSchema(fields).safeParse({ on: true, a: '' }).success).toBe(false);
});

// 0.125 becomes 12.5 and rounds to 13%. A currency amount leaves out the suffix, and text passes
// through whatever the format. The expected strings need a US English default locale, because
// formatDerived names none.
it.each<[unknown, object, string]>([
  [null, {}, '—'],
  [0.125, { format: 'percent' }, '13%'],
  [1234.5, { format: 'currency', suffix: ' net' }, '$1,234.50'],
  [1234.5, { format: 'currency', decimals: 0 }, '$1,235'],
  [2.346, { suffix: ' kg' }, '2.35 kg'],
  ['none', { format: 'currency' }, 'none'],
])('writes %j with %j', (value, display, text) => expect(formatDerived(value, display)).toBe(text));

// The first line gives 2 × 10 = 20 and the unfinished one adds nothing. The chosen card stands in
// for its id while expressions are evaluated, so van.price reads 38 and the second value is 20 +
// 38 = 58. It can use sum only because sum comes earlier in the list. Dividing by 0 ends as a
// dash.
it('computes values from lines, from the chosen card and from each other', () => {
  const order = form(
    [
      {
        key: 'lines',
        type: 'line_items',
        columns: [
          { key: 'qty', label: 'Q', type: 'number' },
          { key: 'price', label: 'P', type: 'number' },
        ],
      },
      { key: 'van', type: 'option_cards', options: [{ id: 'own', label: 'Own', data: { price: 38 } }] },
    ],
    {
      derived: [
        { key: 'sum', label: 'Sum', expr: 'SUM(lines.qty*lines.price)' },
        { key: 'all', label: 'All', expr: 'sum + van.price' },
        { key: 'bad', label: 'Bad', expr: 'sum / 0' },
      ],
    },
  );
  const values = { lines: [{ qty: 2, price: 10 }, { qty: '' }], van: 'own' };
  expect(computeDerived(order, values)).toEqual([
    { label: 'Sum', text: '20' },
    { label: 'All', text: '58' },
    { label: 'Bad', text: '—' },
  ]);
});

// An empty or false demand frees the card whatever it offers. A demand of true needs a truthy
// fact, so undefined fails. Numbers compare by size: 8 covers 5, but 4 doesn't cover the 5 inside
// { value: 5, unit: 'kg' }. A choice must equal the fact or be in its list.
it.each<[unknown, unknown, boolean]>([
  ['', false, true],
  [false, false, true],
  [true, false, false],
  [true, true, true],
  ['north', ['north', 'east'], true],
  ['south', ['north', 'east'], false],
  ['south', 'north', false],
  [{ value: 5, unit: 'kg' }, 4, false],
  [5, 8, true],
  [true, undefined, false],
])('asked for %j, a card with %j is free: %j', (asked, fact, isFree) => {
  // The dotted path leads into nested data, here to the fact under can and then do.
  const requires = { field: 'need', optionPath: 'can.do' };
  expect(optionEnabled({ id: 'x', label: 'X', data: { can: { do: fact } } }, requires, { need: asked })).toBe(
    isFree,
  );
});
