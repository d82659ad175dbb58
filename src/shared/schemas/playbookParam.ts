import { z } from 'zod';
import { isUnattendedTrigger } from './triggerConfig.ts';

/** A value that a playbook needs: fixed when it is built, or asked for when a run is launched. */
export const PlaybookParamSchema = z
  .object({
    kind: z.enum(['constant', 'prompt']).default('prompt'),
    id: z.string(),
    name: z.string(),
    type: z.enum(['text', 'number', 'boolean', 'select', 'date']),
    label: z.string(),
    description: z.string().optional(),
    required: z.boolean().default(true),
    /** Of a constant. */
    value: z.union([z.string(), z.number(), z.boolean()]).optional(),
    origin: z.enum(['stated', 'derived', 'answered']).optional(),
    /** Of a prompt: fills the launch form in advance, without fixing the value. */
    defaultValue: z.unknown().optional(),
    options: z.array(z.string()).optional(),
  })
  .superRefine(({ kind, value, name, id }, ctx) => {
    if (kind !== 'constant' || value !== undefined) return;
    ctx.addIssue({
      code: 'custom',
      path: ['value'],
      message: `Parameter "${name || id}" is a constant but carries no value. A constant must be given its value when the workflow is built — there is no later moment at which one could arrive.`,
    });
  });
export type PlaybookParam = z.infer<typeof PlaybookParamSchema>;

type Trigger = Parameters<typeof isUnattendedTrigger>[0];

/** A parameter as it may be stored: from before parameters had a kind, or with fields missing. */
export type StoredParam = Readonly<Record<string, unknown>>;

function nameOf(param: StoredParam): string {
  const name = param.name ?? param.id ?? '';
  return typeof name === 'string' ? name : JSON.stringify(name);
}

/** The parameters that a run would have to ask for although nobody is there to answer. */
export function promptParamsOnUnattendedTrigger(params: readonly StoredParam[], trigger: Trigger): string[] {
  if (!isUnattendedTrigger(trigger)) return [];
  return params
    .filter((param) => (param.kind ?? 'prompt') === 'prompt' && param.required !== false)
    .filter(({ defaultValue }) => !isUsableValue(defaultValue))
    .map(nameOf)
    .filter((name) => name !== '');
}

/** What a parameter can be fixed to. */
export function isUsableValue(value: unknown): value is string | number | boolean {
  return (
    (typeof value === 'string' && value !== '') || typeof value === 'number' || typeof value === 'boolean'
  );
}

/** Gives parameters without a kind one, and names those that still need an answer on a schedule. */
export function normalizeParamsForTrigger(
  params: readonly StoredParam[],
  trigger: Trigger,
): { params: Record<string, unknown>[]; unconvertible: string[] } {
  const unattended = isUnattendedTrigger(trigger);
  const unconvertible: string[] = [];
  const normalized = params.map((param) => {
    if (typeof param.kind === 'string') return { ...param };
    if (!unattended) return { ...param, kind: 'prompt' };
    const { defaultValue, ...rest } = param;
    if (isUsableValue(defaultValue)) {
      return { ...rest, kind: 'constant', value: defaultValue, origin: 'stated' };
    }
    if (param.required !== false) unconvertible.push(nameOf(param));
    return { ...param, kind: 'prompt' };
  });
  return { params: normalized, unconvertible };
}
