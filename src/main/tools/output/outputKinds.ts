import { z } from 'zod';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { parseInput } from '../support/parseInput.ts';

/** Creates one kind of thing. Refusals are answers with an `error`. */
export type OutputOperation = (payload: ToolInput, context: ToolExecutionContext) => unknown;

/** Writing so much again would cost more than a field that is not known. */
const LONG_PAYLOAD = 2000;
/** Each kind gets what it calls things by both names. */
const CALLED: ReadonlySet<string> = new Set(['name', 'title']);

/**
 * Checks a payload, whose names no schema has told the model: `due_date` is taken for `dueDate`, and a short payload with
 * a name that stands for nothing is refused, since a to-do would lose its date without a word.
 */
export function readPayload<Payload extends z.ZodObject>(schema: Payload, payload: ToolInput) {
  const known = Object.keys(schema.shape);
  const plain = (name: string) => name.replaceAll('_', '').toLowerCase();
  const fields = Object.entries(payload).map(([name, value]): [string, unknown] => {
    const twin = known.find((one) => plain(one) === plain(name));
    return [!twin || known.includes(name) || payload[twin] != null ? name : twin, value];
  });
  const unknown = fields.flatMap(([name, value]) =>
    value == null || known.includes(name) || CALLED.has(name) ? [] : name,
  );
  if (unknown.length > 0 && JSON.stringify(payload).length < LONG_PAYLOAD) {
    return { error: `There is no field "${unknown.join('", "')}": known are ${known.join(', ')}.` };
  }
  return parseInput(schema, Object.fromEntries(fields));
}

/** Refuses what does not fit, for a kind of which nothing else can go wrong before it is made. */
export const refuseUnfit =
  (schema: z.ZodObject): OutputOperation =>
  (payload) => {
    const { error } = readPayload(schema, payload);
    return error === undefined ? undefined : { error };
  };

/** Anything but "always" leaves it to the relevance. */
export const activationMode = z
  .unknown()
  .optional()
  .transform((mode) => (mode === 'always' ? 'always' : 'when_relevant'));

/** The runs and chats that a thing came from. */
export const originOf = ({ task }: ToolExecutionContext) => ({
  createdBySessionId: task.sessionId ?? null,
  createdByRunId: task.runId ?? null,
});

/** Whether the owner notices what is set up, or has approved it. A mail or a page may have asked for it. */
export const isBeforeOwner = ({
  task,
  approved = false,
}: Pick<ToolExecutionContext, 'task' | 'approved'>): boolean =>
  approved || (!task.unattended && !task.startedByItself && !task.isSubAgent);

/** Into every prompt goes only what the owner could see being added. */
export const activationFor = (context: ToolExecutionContext, wanted: 'always' | 'when_relevant') =>
  isBeforeOwner(context) ? wanted : 'when_relevant';
