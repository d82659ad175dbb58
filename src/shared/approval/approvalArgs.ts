import { isRecord } from '../isRecord.ts';
import { readableName } from '../readableName.ts';

/** From the arguments to one value. A text that holds JSON is walked through as if it were its content. */
export type ArgPath = readonly (string | number)[];

type Args = Record<string, unknown>;

export const labelFor = (step: string | number): string =>
  typeof step === 'number' ? `Item ${step + 1}` : readableName(step);

/** The structure that a text holds: agents often hand data over as text. */
export function parseApprovalJsonText(text: string): unknown[] | Args | undefined {
  if (!/^\s*[[{]/.test(text)) return undefined;
  try {
    const parsed: unknown = JSON.parse(text, (_, value: unknown) => {
      // Written back it would be another number, such as an id one off: the text is edited as it stands.
      if (typeof value === 'number' && Math.abs(value) > Number.MAX_SAFE_INTEGER) throw new RangeError();
      return value;
    });
    return Array.isArray(parsed) || isRecord(parsed) ? parsed : undefined;
  } catch {
    return undefined;
  }
}

const withinText = (value: unknown): unknown =>
  typeof value === 'string' ? parseApprovalJsonText(value) : value;

/** Undefined where there is nothing. */
export function approvalArgAt(args: unknown, path: ArgPath): unknown {
  const [step, ...rest] = path;
  if (step === undefined) return args;
  const within = withinText(args);
  if (typeof within !== 'object' || within === null || !Object.hasOwn(within, step)) return undefined;
  return approvalArgAt((within as Args)[step], rest);
}

/** The same arguments with another value at the path. Fails with a sentence for the owner where there is none. */
export function updateApprovalArgAtPath(args: Args, path: ArgPath, value: unknown): Args {
  if (path.length === 0) throw new Error('Choose a field to edit');
  return replaceAt(args, path, value) as Args;
}

function replaceAt(current: unknown, path: ArgPath, value: unknown): unknown {
  const [step, ...rest] = path;
  if (step === undefined) return value;
  if (typeof current === 'string') {
    const structure = parseApprovalJsonText(current);
    if (!structure) throw new Error('This text does not contain editable fields');
    return JSON.stringify(replaceAt(structure, path, value));
  }
  if (Array.isArray(current) && typeof step === 'number' && Number.isInteger(step) && step in current) {
    return current.with(step, replaceAt(current[step], rest, value));
  }
  if (isRecord(current) && typeof step === 'string' && Object.hasOwn(current, step)) {
    // Built from entries, so that a member named "__proto__" stays a member.
    return Object.fromEntries(
      Object.entries(current).map(([name, member]) => [
        name,
        name === step ? replaceAt(member, rest, value) : member,
      ]),
    );
  }
  throw new Error('The selected field is no longer in this request');
}
