/*
 * Checks formulas, working and failing, against one shared set of form values, and then the whole
 * message written for a submitted form. The values mix numbers, text, an empty string, an amount
 * with a unit and rows with gaps, because how such input is coerced is what the cases are about.
 */
import { describe, expect, it } from 'vitest';
import { RichFormSchema } from '#shared/schemas/richForm.ts';
import { describeFormSubmission } from './describeFormSubmission.ts';
import { evaluateDerivedExpression } from './evaluateDerivedExpression.ts';

describe('derived values', () => {
  // The second row has an empty quantity and the third has none at all; both must count as 0 when
  // columns are multiplied.
  const values = {
    a: 4,
    zero: 0,
    cleared: '',
    name: 'Acrylic',
    weight: { value: 2, unit: 'kg' },
    express: true,
    lines: [{ qty: 2, price: 10 }, { qty: '', price: 20 }, { price: 5 }, { qty: 3, price: 30 }],
  };

  // Row by row, 2 * 10 + 0 * 20 + 0 * 5 + 3 * 30 gives 110. In the last case the average is 65 / 4
  // = 16.25, and with a count of 2, a remainder of 3 and 1 it makes 22.25.
  it.each([
    ['=a + 1', 5],
    ['sum(lines.qty)', 5],
    // The rows without a quantity must not shift the later ones to another price.
    ['SUM(lines.qty * lines.price)', 110],
    ['SUM(lines.price * 1.5)', 97.5],
    ['MIN(name)', 0],
    ['max(lines.price, a)', 30],
    ['weight * 2', 4],
    ['cleared + missing.member + 1', 1],
    ['ROUND(2.555, 2)', 2.56],
    ['ROUNDDOWN(-2.9)', -2],
    ['a * 10% + 2 ^ 3 / 4', 2.4],
    ['IF(AND(express, a >= 4), "fast " & name, 1/0)', 'fast Acrylic'],
    ['name = "acrylic"', true],
    ['IFERROR(a / zero, 7)', 7],
    ['AVERAGE(lines.price) + COUNT(lines.qty) + MOD(7, 4) + ABS(-1)', 22.25],
  ])('%s is %s', (expression, value) =>
    expect(evaluateDerivedExpression(expression, values)).toEqual({ value }),
  );

  // 10 ^ 400 is beyond what a number can hold. A list of prices times 2 stays a list, which is no
  // plain value unless a function such as SUM folds it.
  it.each([
    ['a / zero', '#DIV/0!'],
    ['10 ^ 400', '#NUM!'],
    ['name + 1', '#VALUE!'],
    ['lines.price * 2', '#VALUE!'],
    ['FOO(a)', 'Unsupported function: FOO'],
    ['', 'Expression is empty'],
  ])('%s fails with %s', (expression, error) =>
    expect(evaluateDerivedExpression(expression, values)).toEqual({ value: null, error }),
  );
});

it('writes a submitted form as a message', () => {
  const columns = [
    { key: 'item', label: 'Item', type: 'text' },
    { key: 'kg', label: 'Weight', type: 'quantity', unit: 'kg' },
  ];
  const form = RichFormSchema.parse({
    title: 'Order',
    groups: [
      {
        key: 'g',
        label: 'G',
        fields: [
          { key: 'rush', label: 'Rush', type: 'toggle' },
          { key: 'gift', label: 'Gift', type: 'toggle' },
          { key: 'size', label: 'Size', type: 'select', options: [{ value: 's', label: 'Small' }, 'l'] },
          { key: 'card', label: 'Carrier', type: 'option_cards', options: [{ id: 'x', label: 'Van' }] },
          { key: 'time', label: 'Time', type: 'quantity', unit: 'h' },
          { key: 'load', label: 'Load', type: 'quantity', units: ['kg', 'lb'] },
          { key: 'who', label: 'Customer', type: 'entity', display: 'Tallowgate' },
          { key: 'lines', label: 'Lines', type: 'line_items', columns },
        ],
      },
    ],
  });
  // The gift toggle is missing and the load has a unit without an amount, so neither may appear.
  // "gone" matches no option and is shown as it is.
  const values = {
    rush: false,
    size: 's',
    card: 'gone',
    time: 5,
    load: { value: '', unit: 'kg' },
    who: '7',
    lines: [{ item: 'Sign', kg: 2 }, { item: 'Post' }],
  };
  expect(describeFormSubmission('order', form, values)).toBe(
    [
      'I filled out the order:',
      '- Rush: No',
      '- Size: Small',
      '- Carrier: gone',
      '- Time: 5 h',
      '- Customer: Tallowgate (7)',
      '- Lines: \n  1. Item Sign · Weight 2 kg\n  2. Item Post',
    ].join('\n'),
  );
  // With no lines to follow, the sentence ends in a full stop instead of a colon.
  expect(describeFormSubmission('order', { groups: [] }, {})).toBe('I filled out the order.');
});
