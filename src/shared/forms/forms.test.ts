/*
 * Follows an expression from its normalised text through its analysis to the form that contains
 * it. The first two tables call `normalizeFormula` and `analyzeDerivedExpression` directly; the
 * last group goes through `RichFormSchema`, where bad expressions surface as issues with a path.
 * Small builders keep each form down to the part that its case is about.
 */
import { describe, expect, it } from 'vitest';
import { z } from 'zod';
import { RichFormSchema } from '../schemas/richForm.ts';
import { analyzeDerivedExpression } from './analyzeDerivedExpression.ts';
import { normalizeFormula } from './normalizeFormula.ts';

// Names are numbered by first appearance, and a repeated name keeps its alias. Only a sum of
// exactly two multiplied names becomes SUMPRODUCT: three factors, or a factor that is a number,
// stay as written. The function list still says SUM, as it is gathered before that rewrite.
it.each([
  ['=a+b', 'FORMVAR0+FORMVAR1', ['a', 'b'], []],
  ['a+b', 'FORMVAR0+FORMVAR1', ['a', 'b'], []],
  ['=sum (a)', 'SUM(FORMVAR0)', ['a'], ['SUM']],
  ['sum(lines.qty * lines.kg)', 'SUMPRODUCT(FORMVAR0,FORMVAR1)', ['lines.qty', 'lines.kg'], ['SUM']],
  ['SUM(a*b*c)', 'SUM(FORMVAR0*FORMVAR1*FORMVAR2)', ['a', 'b', 'c'], ['SUM']],
  ['SUM(a*2)+1e3', 'SUM(FORMVAR0*2)+1e3', ['a'], ['SUM']],
  ['a + a * true + sum', 'FORMVAR0 + FORMVAR0 * TRUE + FORMVAR1', ['a', 'sum'], []],
  ['A1 & "the a in ""a""" & größe', 'FORMVAR0 & "the a in ""a""" & FORMVAR1', ['A1', 'größe'], []],
])('normalises %s', (expression, formula, names, functions) => {
  const normalized = normalizeFormula(expression);
  expect(normalized).toMatchObject({ formula, functions });
  // Compared as entries, because the order of the aliases matters and an object match would ignore
  // it.
  expect(Object.entries(normalized.aliases)).toEqual(names.map((name, index) => [`FORMVAR${index}`, name]));
});

// An unknown function ends the analysis before parsing and leaves `functions` empty, while a
// formula that fails to parse keeps those already found. For 'sum(a) +' any message that is not
// empty will do.
it.each([
  ['a + b.c * a', { references: ['a', 'b.c'], functions: [] }],
  [' ', { references: [], functions: [], error: 'Expression is empty' }],
  ['sum(a) + foo(b)', { references: [], functions: [], error: 'Unsupported function: FOO' }],
  ['sum(a) +', { references: [], functions: ['SUM'], error: expect.stringMatching(/./) }],
  ['a:b', { references: [], functions: [], error: 'Invalid expression' }],
])('analyses %j', (expression, analysis) => expect(analyzeDerivedExpression(expression)).toEqual(analysis));

describe('a rich form', () => {
  // `more` replaces the default as a whole, so whoever passes it must name the type too.
  const field = (key: string, more: object = { type: 'number' }) => ({ key, label: key, ...more });
  // `more` comes last, so a case can swap the columns or add bounds on rows.
  const lines = (more: object = {}) =>
    field('lines', { type: 'line_items', columns: [field('qty')], ...more });
  // Each field gets a group of its own, so repeated keys are found across groups. `derived` is
  // left out altogether when not given, which lets the schema's default show.
  const form = (fields: object[], derived?: [key: string, expr: string][]) => ({
    title: 'Order',
    groups: fields.map((only, index) => ({ key: `g${index}`, label: 'G', fields: [only] })),
    ...(derived && { derived: derived.map(([key, expr]) => ({ key, label: key, expr })) }),
  });

  it('fills in what may be left out, and keeps what stands beside it', () => {
    const parsed = RichFormSchema.parse({ ...form([lines()]), values: { lines: [] } });
    expect(parsed).toMatchObject({ derived: [], layout: 'single', values: { lines: [] } });
    expect(parsed.groups[0]?.fields[0]).toMatchObject({ minRows: 0, required: false });
  });

  // Issues about fields sit at 'groups', those about a derived value at its own expression. Three
  // equal keys give two issues, one for each repeat. A derived value may use only those declared
  // before it. An unknown column of `lines` raises nothing, whereas `x.z` does, `x` being a
  // derived value.
  it.each<[string, object, [message: string, path: string][]]>([
    [
      'each repeated key',
      form([field('a'), field('a'), field('a')]),
      [
        ['Duplicate field key: a', 'groups'],
        ['Duplicate field key: a', 'groups'],
      ],
    ],
    [
      'repeated columns',
      form([lines({ columns: [field('q'), field('q')] })]),
      [['Duplicate line_items column key: q', 'groups']],
    ],
    [
      'too few rows',
      form([lines({ minRows: 2, maxRows: 1 })]),
      [['lines.maxRows must be >= minRows', 'groups']],
    ],
    ['equal bounds', form([lines({ minRows: 2, maxRows: 2 })]), []],
    [
      'unknown targets',
      form([
        field('t', { type: 'toggle', reveals: ['x'] }),
        field('c', { type: 'option_cards', options: [], requires: { field: 'y', optionPath: 'p' } }),
      ]),
      [
        ['Reveal target does not exist: x', 'groups'],
        ['Option requirement field does not exist: y', 'groups'],
      ],
    ],
    [
      'derived values in order',
      form(
        [field('a'), lines()],
        [
          ['x', 'a*2'],
          ['y', 'x+SUM(lines.nothing)'],
        ],
      ),
      [],
    ],
    [
      'derived values used too early',
      form(
        [field('a')],
        [
          ['y', 'x+1'],
          ['x', 'a*2'],
        ],
      ),
      [['Derived expression references undeclared field: x', 'derived.0.expr']],
    ],
    [
      'one bad expression and what rests on it',
      form(
        [field('a')],
        [
          ['x', 'FOO(a)'],
          ['y', 'x.z+a'],
        ],
      ),
      [
        ['Unsupported function: FOO', 'derived.0.expr'],
        ['Derived expression references undeclared field: x.z', 'derived.1.expr'],
      ],
    ],
  ])('reports %s', (_, input, issues) => {
    const { error } = RichFormSchema.safeParse(input);
    // A form that parses has no `error`, which counts as an empty list here.
    expect((error?.issues ?? []).map(({ message, path }) => [message, path.join('.')])).toEqual(issues);
  });

  it('can be described to a model', () => {
    // On the input side a field with a default may be left out, so only these two remain required.
    expect(z.toJSONSchema(RichFormSchema, { io: 'input' }).required).toEqual(['title', 'groups']);
  });
});
